/*
 * Checks one company fact typed by a person and stores it where it belongs. The label table
 * defines both the accepted keys and the names used in messages to the person. Saving runs in a
 * fixed order: owner role, known field, normalised text, then length and the field's own rule, so
 * the later steps can rely on a valid key and non-empty text. The legal name then goes to the
 * organization's record, and the other facts go through the brand's profile. Refusals are returned
 * as a FactSaved, not thrown.
 */
import { holdsOwnerRole, type FactSaved } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Brand } from "../../../assembly/brand.ts";
import { isWebAddress } from "../../../onboarding/index.ts";
import { profile } from "../../../onboarding/profile/feature.ts";
import { organizations } from "../../feature.ts";
import { canAdministerOrganization, organizationOfBrand } from "../../directory/standing.ts";

/** The facts that a mail may ask for, and that a person can supply one at a time. */
export const COMPANY_FACT_ZH = {
  legal_name: "公司全称",
  postal_address: "公司地址",
  support_phone: "客服电话",
  support_email: "客服邮箱",
  website: "官网",
} as const;

export type CompanyFactKey = keyof typeof COMPANY_FACT_ZH;

export function isCompanyFactKey(key: string): key is CompanyFactKey {
  // Own keys only: with the `in` operator an inherited name such as "toString" would pass as a
  // fact and then be looked up in PROBLEMS.
  return Object.hasOwn(COMPANY_FACT_ZH, key);
}

const LONGEST_FACT = 200;

/** These end up in mail to customers, so what can't be such a fact is turned away. */
const PROBLEMS: Record<CompanyFactKey, (value: string) => string | undefined> = {
  legal_name: () => undefined,
  postal_address: (value) => (value.length < 6 ? "地址太短了，写全一点。" : undefined),
  // Only digits count, so "400-12" passes with five and "400-1" is turned away with four.
  support_phone: (value) => (value.replaceAll(/\D/g, "").length < 5 ? "客服电话看着不对。" : undefined),
  support_email: (value) => (/^[^\s@]+@[^\s@.]+(?:\.[^\s@.]+)+$/.test(value) ? undefined : "客服邮箱看着不对。"),
  website: (value) => (isWebAddress(value) ? undefined : "官网地址看着不对。"),
};

/** The name and the address are the company's, and hold for all its brands. The others are this brand's own. */
export function saveCompanyFact(brand: Brand, actor: Actor, field: string, given: string): FactSaved {
  const { server } = brand;
  if (!holdsOwnerRole(server, { person_id: actor.person_id, workspace_id: brand.id })) {
    return { ok: false, code: "forbidden", message: "公司资料只有这个品牌的所有者能改。" };
  }
  if (!isCompanyFactKey(field)) return refused(`公司资料里没有这一项：${field}`);
  // Runs of whitespace, line breaks included, become one space before anything is measured, so
  // blank input ends up as "" and the length limits apply to the text that is stored.
  const value = given.replaceAll(/\s+/g, " ").trim();
  const saved = COMPANY_FACT_ZH[field];
  if (value === "") return refused(`${saved}不能为空。`);
  const problem = value.length > LONGEST_FACT ? `${saved}太长了。` : PROBLEMS[field](value);
  if (problem) return refused(problem);
  if (field === "legal_name") return rename(brand, actor, value);
  const writers = server.shared(profile).of(brand.id);
  const isStored =
    field === "postal_address" ? writers.setPostalAddress(value) : writers.setBrandFacts({ [field]: value });
  return isStored ? { ok: true, saved } : refused("公司档案还没建好，先走完开工向导。");
}

function rename({ id, server }: Brand, actor: Actor, legal_name: string): FactSaved {
  const company = organizationOfBrand(server.identity, id);
  if (!company) return refused("这个品牌还没挂在哪一家下面");
  // A second check, apart from the brand's owner role: the name is shared by all brands of the
  // company, so owning one of them isn't enough to change it.
  if (!canAdministerOrganization(company, actor.person_id)) {
    return { ok: false, code: "forbidden", message: "公司全称只有公司的所有者或管理员能改。" };
  }
  server.shared(organizations).update(actor, company.id, { legal_name });
  return { ok: true, saved: COMPANY_FACT_ZH.legal_name };
}

function refused(message: string): FactSaved {
  return { ok: false, code: "invalid_input", message };
}
