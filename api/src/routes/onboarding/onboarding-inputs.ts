/*
 * Defines what the onboarding wizard, the brand profile and the English company facts accept as
 * request bodies, and derives the input types from those schemas. Small building blocks set the
 * shared limits and the trimming, and the larger bodies are put together from them. planInput then
 * tidies a parsed plan before it goes to the port.
 */
import { z } from "zod";
import { idText, nameText } from "../org/org-requests.ts";

const ids = z.array(idText).max(200);
/**
 * Trimming comes before the length check, so spaces at either end don't count towards the 300.
 */
const line = z.string().trim().max(300);
const paragraph = z.string().trim().max(2000);
/**
 * An entry of spaces alone is trimmed to "" and then fails min(1), so a list can be empty but
 * can't hold blank entries.
 */
const lines = z.array(line.min(1)).max(50);

/** Null or a blank text removes the fact. */
const fact = <Value extends z.ZodType>(value: Value) => value.nullable().optional();
/**
 * Trims first and then accepts either "" or the strict format: " US " becomes "US" and passes the
 * country pattern, and "  " becomes "" and passes as blank. Without the union, a cleared form
 * field would be refused as a bad email or code.
 */
const orBlank = (value: z.ZodType<string, string>) => line.pipe(z.union([z.literal(""), value]));
/**
 * Other schemes, such as ftp or javascript, are refused.
 */
const webAddress = z.url({ protocol: /^https?$/ }).max(300);

export const suggestBody = z.object({
  text: z.string().max(10_000),
  attachments_brief: z.string().max(20_000).optional(),
});

/**
 * After parsing, position_ids and role_ids are arrays even if the client left them out.
 * `positions` has no default and may still be undefined.
 */
export const planBody = z.object({
  position_ids: ids.default([]),
  role_ids: ids.default([]),
  custom_position_name: z.string().trim().max(200).optional(),
  positions: z
    .array(z.object({ name: nameText, role_ids: ids, template_id: idText.optional() }))
    .max(50)
    .optional(),
});

/**
 * Fields wrapped in fact() can be left out, set or sent as null; the others refuse null.
 * market_languages maps a two-character key to a language tag, for example "CH" to "de-CH"; a tag
 * beginning in capitals, such as "DE", fails.
 */
export const profileBody = z.object({
  brand_name: nameText.optional(),
  legal_name: nameText.optional(),
  domain: line.optional(),
  postal_address: z.string().max(500).optional(),
  vertical: line.optional(),
  digital_kind: line.optional(),
  offering: line.optional(),
  storefront_platform: line.optional(),
  shopify_domain: line.optional(),
  markets: z.array(line).max(300).optional(),
  market_languages: z.record(z.string().length(2), z.string().regex(/^[a-z]{2,3}(-[A-Za-z0-9]{2,8}){0,3}$/)).optional(),
  one_liner: fact(line),
  website: fact(line),
  support_email: fact(orBlank(z.email())),
  support_phone: fact(line),
  company_country: fact(orBlank(z.string().regex(/^[a-z]{2}$/i))),
  email_service: fact(line),
  outreach_signature: fact(paragraph),
  currency: fact(orBlank(z.string().regex(/^[a-z]{3}$/i))),
  category: fact(line),
  subcategory: fact(line),
  positioning: fact(paragraph),
  price_band: fact(line),
  audience: fact(z.object({ buyers: paragraph, payer: line.optional(), concerns: lines.optional() })),
  keywords: fact(z.object({ brand: lines, category: lines, scenario: lines })),
  competitors: fact(
    z
      .array(z.object({ name: nameText, reason: paragraph, url: webAddress.optional(), sources: lines.optional() }))
      .max(50),
  ),
});

export const englishFormBody = z.object({
  /** The wording that the person saw. */
  source: paragraph.min(1),
  english: paragraph.min(1),
});

/**
 * The inferred types describe the parsed result, so values are already trimmed and defaults filled
 * in.
 */
export type SuggestInput = z.infer<typeof suggestBody>;
export type ProfileInput = z.infer<typeof profileBody>;
export type EnglishFormInput = z.infer<typeof englishFormBody>;
/** The wizard's answer: what was ticked, or with `positions` the owner's own grouping of duties. */
export type PlanInput = z.infer<typeof planBody>;

/** An empty name or an empty plan counts as none. */
export function planInput({ position_ids, role_ids, custom_position_name, positions = [] }: PlanInput): PlanInput {
  // Spreading "" or false adds no key. A name of spaces, trimmed to "" by the schema, and a
  // `positions` of [] are therefore absent from the result, not present with an empty value.
  return {
    position_ids,
    role_ids,
    ...(custom_position_name && { custom_position_name }),
    ...(positions.length > 0 && { positions }),
  };
}
