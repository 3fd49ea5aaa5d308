import { hash } from "node:crypto";
import type { Language } from "../../chat/language.ts";
import type { Vertical } from "../../packs/vertical-pack.ts";
import { POLICY_COMMITMENT_RE } from "../words/policy-commitment.ts";

/** What a person always decides. Stored in card evidence and rule names: an id never changes. */
export type L3Category =
  | "refund"
  | "compensation"
  | "chargeback_dispute"
  | "legal_threat"
  | "product_safety"
  | "account_security_incident"
  | "data_deletion_request"
  | "outage_sla_claim";

/** They read text in the form of `foldText`. */
export type WordsByLanguage = Readonly<Partial<Record<Language, readonly RegExp[]>>>;
export type WordsByCategory = Readonly<Partial<Record<L3Category, WordsByLanguage>>>;

/** What is denied to an AI that answers for one vertical. */
export interface L3DenylistPack {
  categories: readonly L3Category[];
  langs: readonly Language[];
  /** What customers write. It is asked when nothing else has classified their message. */
  t2: WordsByCategory;
  /** What a reply promises. */
  t3: WordsByCategory;
  emailIntentMap: Readonly<Record<string, L3Category>>;
  chatIntentMap: Readonly<Record<string, L3Category>>;
  /** These intents count at one risk level only. */
  riskGatedChatIntents: Readonly<Record<string, { riskLevel: string; category: L3Category }>>;
  firstPersonCommitment: RegExp;
}

export interface L3Tables extends Omit<L3DenylistPack, "riskGatedChatIntents"> {
  key: Vertical;
  riskGatedChatIntents: Readonly<Record<string, { risk_level: string; category: L3Category }>>;
  /** Changes with every rule, so that a stored verdict tells by which rules it was reached. */
  hash: string;
}

export function tablesFromPack(key: Vertical, pack: L3DenylistPack): L3Tables {
  const riskGatedChatIntents = Object.fromEntries(
    Object.entries(pack.riskGatedChatIntents).map(([intent, { riskLevel, category }]) => [
      intent,
      { risk_level: riskLevel, category },
    ]),
  );
  const tables = { ...pack, key, riskGatedChatIntents };
  const canonical = canonicalOf(tables, POLICY_COMMITMENT_RE, true);
  return { ...tables, hash: hash("sha256", JSON.stringify(canonical)) };
}

/** The rules as plain data, in a fixed order. */
export function canonicalOf(
  tables: Omit<L3Tables, "hash">,
  policyCommitment: RegExp,
  withRiskGated: boolean,
): Record<string, unknown> {
  const { categories, langs, emailIntentMap, chatIntentMap, firstPersonCommitment, riskGatedChatIntents } = tables;
  const sourcesOf = (words: WordsByCategory) =>
    Object.fromEntries(
      categories.map((category) => [
        category,
        Object.fromEntries(
          langs.flatMap((language) => {
            const patterns = words[category]?.[language] ?? [];
            return patterns.length > 0 ? [[language, patterns.map(({ source }) => source)]] : [];
          }),
        ),
      ]),
    );
  return {
    categories,
    langs,
    emailIntentMap,
    chatIntentMap,
    firstPersonCommitment: firstPersonCommitment.source,
    policyCommitment: policyCommitment.source,
    t2: sourcesOf(tables.t2),
    t3: sourcesOf(tables.t3),
    ...(withRiskGated && { riskGatedChatIntents }),
  };
}
