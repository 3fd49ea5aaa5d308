/*
 * Wraps the persona, rule and intent rows of each vertical as content tables and makes them
 * available by vertical. Rows go in as they stand: a digital rule marked `same_as` "goods" still
 * has no text here, so whoever reads the digital rules needs the goods table as well.
 */
import { builtinContentTable, type ContentTableFile } from "@plenvaro/contracts/content";
import type { Vertical } from "../vertical-pack.ts";
import { DIGITAL_INTENT_ROWS } from "./digital-intents.ts";
import { DIGITAL_PERSONA_ROWS } from "./digital-persona.ts";
import { DIGITAL_RULE_ROWS } from "./digital-rules.ts";
import { GOODS_INTENT_ROWS } from "./goods-intents.ts";
import { GOODS_PERSONA_ROWS } from "./goods-persona.ts";
import { GOODS_RULE_ROWS } from "./goods-rules.ts";
import type { IntentRow, PersonaRow, RuleRow } from "./rows.ts";

export interface RowTables {
  persona: ContentTableFile<PersonaRow>;
  rules: ContentTableFile<RuleRow>;
  intents: ContentTableFile<IntentRow>;
}

export const GOODS_TABLES: RowTables = {
  persona: builtinContentTable({ table: "support-goods-persona", rows: GOODS_PERSONA_ROWS }),
  rules: builtinContentTable({ table: "support-goods-rules", rows: GOODS_RULE_ROWS }),
  intents: builtinContentTable({ table: "support-goods-intents", rows: GOODS_INTENT_ROWS }),
};

export const DIGITAL_TABLES: RowTables = {
  persona: builtinContentTable({ table: "support-digital-persona", rows: DIGITAL_PERSONA_ROWS }),
  rules: builtinContentTable({ table: "support-digital-rules", rows: DIGITAL_RULE_ROWS }),
  intents: builtinContentTable({ table: "support-digital-intents", rows: DIGITAL_INTENT_ROWS }),
};

/**
 * The `Record` type demands an entry for each vertical, so adding one to `Vertical` without its
 * tables fails to compile.
 */
export const TABLES: Readonly<Record<Vertical, RowTables>> = { goods: GOODS_TABLES, digital: DIGITAL_TABLES };
