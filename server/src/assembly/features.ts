import { assistant } from "../assistant/feature.ts";
import { backup } from "../backup/feature.ts";
import { brandMove } from "../brand-move/feature.ts";
import { cards } from "../cards/feature.ts";
import { catalog } from "../catalog/feature.ts";
import { knowledge } from "../knowledge/feature.ts";
import { memory } from "../memory/feature.ts";
import { models } from "../models/feature.ts";
import { notifications } from "../notifications/feature.ts";
import { runNotices } from "../notifications/runs/feature.ts";
import { writeReview } from "../notifications/write-review/feature.ts";
import { onboarding } from "../onboarding/feature.ts";
import { profile } from "../onboarding/profile/feature.ts";
import { company } from "../organizations/company/feature.ts";
import { duplicates } from "../organizations/duplicates/feature.ts";
import { organizations } from "../organizations/feature.ts";
import { joins } from "../organizations/joins/feature.ts";
import { memberships } from "../organizations/memberships/feature.ts";
import { ownerTools } from "../organizations/owner-tools/feature.ts";
import { people } from "../organizations/people/feature.ts";
import { roster } from "../organizations/roster/feature.ts";
import { positions } from "../positions/feature.ts";
import { reports } from "../reports/feature.ts";
import { runs } from "../runs/feature.ts";
import { recorder } from "../runs/recorder/feature.ts";
import { schedule } from "../schedule/feature.ts";
import { scheduleInUpdates } from "../schedule/update/feature.ts";
import { secretary } from "../secretary/feature.ts";
import { storage } from "../storage/feature.ts";
import { upkeep } from "../upkeep/feature.ts";
import { archive } from "../work/archive/feature.ts";
import { work } from "../work/feature.ts";
import { ask } from "../workstation/ask/feature.ts";
import { workstation } from "../workstation/feature.ts";
import { imageHosts } from "../workstation/image-hosts/feature.ts";
import { roleRules } from "../workstation/rules/feature.ts";
import type { Feature } from "./feature.ts";

/** They start in this order. While one starts or installs, it can reach only those above it. */
export const FEATURES: readonly Feature[] = [
  storage,
  cards,
  notifications,
  profile,
  organizations,
  work,
  people,
  schedule,
  joins,
  memberships,
  company,
  duplicates,
  ownerTools,
  roster,
  models,
  onboarding,
  runs,
  recorder,
  runNotices,
  upkeep,
  scheduleInUpdates,
  writeReview,
  positions,
  knowledge,
  memory,
  archive,
  secretary,
  assistant,
  roleRules,
  workstation,
  catalog,
  ask,
  imageHosts,
  reports,
  backup,
  brandMove,
];
