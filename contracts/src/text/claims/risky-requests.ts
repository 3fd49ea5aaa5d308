import { anyOf } from "../any-of.ts";
import { plainWordsOf, recordOf, textOf } from "../lenient.ts";

export interface PaymentAccountChange {
  hit: boolean;
  phrases: string[];
  has_account_details: boolean;
}

interface Party {
  type: string;
  id: string;
}

export interface AuthorizationInput {
  kind: string;
  /** Who owns the order or shipment. */
  target_owner?: Party | undefined;
  /** `resolved` is the known customer whom the sender was matched to. */
  requester: { resolved?: Party | undefined };
}

export type AuthorizationResult = { ok: true } | { ok: false; reason: string };

const ACCOUNT_CHANGE_PHRASES = [
  "new bank account",
  "new bank details",
  "new banking details",
  "new beneficiary",
  "new wire instructions",
  "updated bank details",
  "updated banking details",
  "updated bank account",
  "updated wire instructions",
  "change of bank",
  "changed our bank",
  "bank account has changed",
  "bank account has been changed",
  "bank details changed",
  "bank details have changed",
  "banking information has changed",
  "banking information has been updated",
  "payment to our new account",
  "remit to our new account",
  "wire to our new account",
  "bank details have been updated",
  "different bank account",
  "alternative bank account",
  "account is under audit",
  "do not pay to the old account",
  "更换收款账户",
  "更换收款账号",
  "换了收款账户",
  "换了收款账号",
  "账户有变",
  "更改收款账户",
  "变更收款账户",
  "收款账户变更",
  "收款账户已变更",
  "收款账号已变更",
  "银行账户变更",
  "银行账户已变更",
  "新的收款账户",
  "新的收款账号",
  "新的银行账户",
  "汇到新账户",
  "打到新账户",
  "原账户已停用",
  "原账户停用",
];
// Not a bare "account": a customer who changed the one at the shop quotes an order number too.
const ACCOUNT_WORD = anyOf(
  /\b(?:iban|swift|beneficiary|(?<!power |by )bank|routing number|sort code|account (?:no|number)|a\/c)\b/,
  /收款|银行|开户行|汇款|对公账|卡号/,
);
const LONG_DIGITS = /\d(?:[ -]?\d){7}/;
const CHANGE_WORD =
  /\b(?:new|changed?|updated?|instead|switch(?:ed)?|replaced?|no longer|from now on)\b|更换|变更|更改|改[为成到用]|换[成了到]|新的?[账帐卡]|停用/i;
const GUARDED_KINDS: readonly unknown[] = ["refund", "reship", "address_change"];

/** Whether a message asks to pay into another account, which is how most invoice fraud begins. */
export function detectPaymentAccountChange(text: string): PaymentAccountChange {
  const words = plainWordsOf(text).toLowerCase();
  const phrases = ACCOUNT_CHANGE_PHRASES.filter((phrase) => words.includes(phrase));
  const hasDetails = ACCOUNT_WORD.test(words) && LONG_DIGITS.test(words);
  if (phrases.length === 0 && hasDetails && CHANGE_WORD.test(words)) phrases.push("账户信息 + 更换字眼");
  return { hit: phrases.length > 0, phrases, has_account_details: hasDetails };
}

/** Only the owner of an order may ask for its refund, its reshipment or another address. */
export function authorizationCheck(input: AuthorizationInput): AuthorizationResult {
  const { kind, target_owner, requester } = recordOf(input);
  if (!GUARDED_KINDS.includes(kind)) return { ok: true };
  const owner = partyOf(target_owner);
  if (!owner) return { ok: false, reason: "target owner unknown; verify manually" };
  const sender = partyOf(recordOf(requester).resolved);
  if (!sender) return { ok: false, reason: "requester not resolved to a known customer" };
  if (sender.type === owner.type && sender.id === owner.id) return { ok: true };
  return { ok: false, reason: `requester ${sender.type}:${sender.id} is not the owner ${owner.type}:${owner.id}` };
}

function partyOf(value: unknown): Party | undefined {
  const party = { type: textOf(recordOf(value).type), id: textOf(recordOf(value).id) };
  // Two parties without an id are not the same party.
  return party.type && party.id ? party : undefined;
}
