import { assistant } from "../assistant/feature.ts";
import { cards } from "../cards/feature.ts";
import { memory } from "../memory/feature.ts";
import { models } from "../models/feature.ts";
import { organizations } from "../organizations/feature.ts";
import { runs } from "../runs/feature.ts";
import { recorder } from "../runs/recorder/feature.ts";
import { work } from "../work/feature.ts";
import type { Feature } from "./feature.ts";

/** They start in this order. While one starts or installs, it can reach only those above it. */
export const FEATURES: readonly Feature[] = [cards, organizations, work, models, memory, runs, recorder, assistant];
