import type { CallMeta } from "@plenvaro/model-gateway";
import type { Brand } from "../../assembly/brand.ts";
import type { Models } from "../../models/models.ts";
import type { BrandKnowledge } from "../brand-knowledge.ts";
import type { GapAskStore } from "./gap-asks.ts";
import type { OnlineSheets } from "./routes/ask-sheet.ts";
import type { FeishuClient } from "./routes/feishu.ts";

/** For later features to fill in their `start`. */
export interface GapSlots {
  /** Without it, and without `sheets`, an ask that matches a rule is "blocked". */
  feishu?(brand: Brand): FeishuClient;
  sheets?(brand: Brand): OnlineSheets;
  /** How the brand's kind of business speaks to a customer who has to wait. */
  waitingNote?(brand: Brand): string | Promise<string>;
}

export interface GapContext {
  brand: Brand;
  knowledge: BrandKnowledge;
  models: Models;
  asks: GapAskStore;
  slots: GapSlots;
}

export function hasModel({ brand, models }: GapContext): boolean {
  return models.configured() && !brand.halt.isHalted("model");
}

export function callMeta({ brand }: GapContext, gap_id: string, purpose: string): CallMeta {
  return { workspace_id: brand.id, assignment_id: "system", role_id: "system", run_id: `run_${gap_id}`, purpose };
}
