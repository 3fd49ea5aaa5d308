import { assistant } from "../assistant/feature.ts";
import { attachments } from "../attachments/feature.ts";
import { autonomy } from "../autonomy/feature.ts";
import { fanout } from "../assistant/fanout/feature.ts";
import { automation } from "../automation/feature.ts";
import { backup } from "../backup/feature.ts";
import { brandMove } from "../brand-move/feature.ts";
import { actionRetry } from "../cards/action-retry/feature.ts";
import { cards } from "../cards/feature.ts";
import { cardFollowUps } from "../cards/follow-ups/feature.ts";
import { cardRevision } from "../cards/revision/feature.ts";
import { sameReason } from "../cards/same-reason/feature.ts";
import { cardSending } from "../cards/sending/feature.ts";
import { cardTranslation } from "../cards/translation/feature.ts";
import { catalog } from "../catalog/feature.ts";
import { commandLine } from "../command-line/feature.ts";
import { connections } from "../connections/feature.ts";
import { connectorRuntime } from "../connector-runtime/feature.ts";
import { cloud } from "../cloud/feature.ts";
import { hosting } from "../hosting/feature.ts";
import { computerUse } from "../computer-use/feature.ts";
import { feedback } from "../feedback/feature.ts";
import { content } from "../content/feature.ts";
import { help } from "../content/help/feature.ts";
import { jobs } from "../jobs/feature.ts";
import { knowledge } from "../knowledge/feature.ts";
import { gapQuestions } from "../knowledge/gaps/feature.ts";
import { grounding } from "../knowledge/grounding/feature.ts";
import { knowledgeImports } from "../knowledge/imports/feature.ts";
import { stagedKnowledge } from "../knowledge/staged/feature.ts";
import { learning } from "../learning/feature.ts";
import { localFiles } from "../local-files/feature.ts";
import { mail } from "../mail/feature.ts";
import { inbox } from "../mail/inbox/feature.ts";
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
import { officialPlugins } from "../plugins/feature.ts";
import { positions } from "../positions/feature.ts";
import { playbooks } from "../positions/playbooks/feature.ts";
import { remoteAssist } from "../remote-assist/feature.ts";
import { reports } from "../reports/feature.ts";
import { runs } from "../runs/feature.ts";
import { recorder } from "../runs/recorder/feature.ts";
import { resumption } from "../runs/resumption/feature.ts";
import { schedule } from "../schedule/feature.ts";
import { scheduleInUpdates } from "../schedule/update/feature.ts";
import { secretary } from "../secretary/feature.ts";
import { downloadSource } from "../setup/download-source/feature.ts";
import { setup } from "../setup/feature.ts";
import { skills } from "../skills/feature.ts";
import { storage } from "../storage/feature.ts";
import { amazonMail } from "../support/amazon-mail/feature.ts";
import { supportBoundaries } from "../support/boundaries/feature.ts";
import { draftGuard } from "../support/draft-guard/feature.ts";
import { supportLearning } from "../support/learning/feature.ts";
import { support } from "../support/feature.ts";
import { shadowQa } from "../support/shadow-qa/feature.ts";
import { teamLink } from "../team-link/feature.ts";
import { telemetry } from "../telemetry/feature.ts";
import { terminal } from "../terminal/feature.ts";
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
  feedback,
  storage,
  downloadSource,
  connectorRuntime,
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
  autonomy,
  onboarding,
  runs,
  recorder,
  actionRetry,
  cardFollowUps,
  cardSending,
  cardTranslation,
  cardRevision,
  sameReason,
  runNotices,
  upkeep,
  scheduleInUpdates,
  automation,
  jobs,
  writeReview,
  positions,
  playbooks,
  knowledge,
  knowledgeImports,
  stagedKnowledge,
  gapQuestions,
  grounding,
  memory,
  archive,
  secretary,
  assistant,
  fanout,
  roleRules,
  workstation,
  catalog,
  skills,
  content,
  help,
  ask,
  imageHosts,
  reports,
  mail,
  inbox,
  amazonMail,
  connections,
  attachments,
  supportLearning,
  shadowQa,
  support,
  supportBoundaries,
  draftGuard,
  learning,
  cloud,
  resumption,
  setup,
  localFiles,
  terminal,
  commandLine,
  officialPlugins,
  computerUse,
  telemetry,
  backup,
  brandMove,
  hosting,
  teamLink,
  remoteAssist,
];
