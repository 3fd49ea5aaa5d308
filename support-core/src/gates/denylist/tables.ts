/*
 * Puts the word lists together into one denylist per vertical and derives the lookup tables from
 * them. The digital pack is spread from the goods pack, so a new goods word list or intent reaches
 * both. The tables are built once, when the module loads, and callers of `l3TablesOf` share the
 * same object for a vertical.
 */
import type { Language } from "../../chat/language.ts";
import type { Vertical } from "../../packs/vertical-pack.ts";
import { SECURITY_REPORTS, SECURITY_STATEMENTS } from "../words/account-security.ts";
import { CHARGEBACK_THREATS, DISPUTE_STATEMENTS } from "../words/chargeback.ts";
import { COMPENSATION_DEMANDS, COMPENSATION_PROMISES } from "../words/compensation.ts";
import { LEGAL_STATEMENTS, LEGAL_THREATS } from "../words/legal.ts";
import { OUTAGE_CLAIMS, OUTAGE_STATEMENTS } from "../words/outage.ts";
import { DATA_REQUESTS, DATA_STATEMENTS } from "../words/personal-data.ts";
import { DIGITAL_FIRST_PERSON_COMMITMENT_RE, FIRST_PERSON_COMMITMENT_RE } from "../words/policy-commitment.ts";
import { SAFETY_REPORTS, SAFETY_STATEMENTS } from "../words/product-safety.ts";
import { REFUND_DEMANDS, REFUND_PROMISES } from "../words/refund.ts";
import { type L3Category, type L3DenylistPack, type L3Tables, tablesFromPack } from "./denylist-pack.ts";

/**
 * The order counts: hits come out in it and it goes into the hash, so moving a language changes
 * the hash of both verticals though no pattern differs.
 */
const LANGS: readonly Language[] = ["en", "zh", "ja", "de", "fr", "es", "it", "pt"];

export const GOODS_L3_DENYLIST: L3DenylistPack = {
  categories: [
    "refund",
    "compensation",
    "chargeback_dispute",
    "legal_threat",
    "product_safety",
    "data_deletion_request",
  ],
  langs: LANGS,
  t2: {
    refund: REFUND_DEMANDS,
    compensation: COMPENSATION_DEMANDS,
    chargeback_dispute: CHARGEBACK_THREATS,
    legal_threat: LEGAL_THREATS,
    product_safety: SAFETY_REPORTS,
    data_deletion_request: DATA_REQUESTS,
  },
  t3: {
    refund: REFUND_PROMISES,
    compensation: COMPENSATION_PROMISES,
    chargeback_dispute: DISPUTE_STATEMENTS,
    legal_threat: LEGAL_STATEMENTS,
    product_safety: SAFETY_STATEMENTS,
    data_deletion_request: DATA_STATEMENTS,
  },
  emailIntentMap: {
    return_refund: "refund",
    returns_refunds: "refund",
    return_or_refund_request: "refund",
    complaint: "compensation",
  },
  chatIntentMap: { return_refund: "refund", returns_refunds: "refund", complaint: "compensation" },
  riskGatedChatIntents: { product_issue: { riskLevel: "high", category: "product_safety" } },
  firstPersonCommitment: FIRST_PERSON_COMMITMENT_RE,
};

export const DIGITAL_L3_CATEGORIES: readonly L3Category[] = [
  "refund",
  "compensation",
  "chargeback_dispute",
  "legal_threat",
  "account_security_incident",
  "data_deletion_request",
  "outage_sla_claim",
];

/**
 * The spread `t2` and `t3` still carry the goods words for product_safety, but hits and hash both
 * go by `categories`, which lacks it here. So those words yield no hit for this vertical, and
 * editing them changes the goods hash alone. A category added to the words must therefore be
 * listed in `categories` too. The intent maps differ as well: billing_credits leads to a refund in
 * chat, not in email.
 */
export const DIGITAL_L3_DENYLIST: L3DenylistPack = {
  categories: DIGITAL_L3_CATEGORIES,
  langs: GOODS_L3_DENYLIST.langs,
  t2: { ...GOODS_L3_DENYLIST.t2, account_security_incident: SECURITY_REPORTS, outage_sla_claim: OUTAGE_CLAIMS },
  t3: { ...GOODS_L3_DENYLIST.t3, account_security_incident: SECURITY_STATEMENTS, outage_sla_claim: OUTAGE_STATEMENTS },
  emailIntentMap: {
    ...GOODS_L3_DENYLIST.emailIntentMap,
    account_security: "account_security_incident",
    data_deletion: "data_deletion_request",
    service_outage: "outage_sla_claim",
  },
  chatIntentMap: {
    ...GOODS_L3_DENYLIST.chatIntentMap,
    account_security: "account_security_incident",
    billing_credits: "refund",
    data_deletion: "data_deletion_request",
    service_outage: "outage_sla_claim",
  },
  riskGatedChatIntents: {},
  firstPersonCommitment: DIGITAL_FIRST_PERSON_COMMITMENT_RE,
};

/**
 * The Record type makes the compiler ask for an entry here as soon as a vertical is added.
 */
const TABLES: Readonly<Record<Vertical, L3Tables>> = {
  goods: tablesFromPack("goods", GOODS_L3_DENYLIST),
  digital: tablesFromPack("digital", DIGITAL_L3_DENYLIST),
};

/** A brand that never said what it sells is served as one with goods. */
export function l3TablesOf(vertical: Vertical = "goods"): L3Tables {
  // The default stands in for undefined only: a null that slips past the types finds no table.
  return TABLES[vertical];
}
