import { z } from "zod";
import { idText, rangeBody, rangesBody } from "./org-requests.ts";

// A blank name or value passes here: the role store refuses the one in its own words, and the port drops the other.
const text = z.string().max(200);
const values = z.array(text).max(2000);

const ruleBody = z.discriminatedUnion("platform", [
  z.object({ platform: z.literal("manual"), product_ids: values.default([]) }),
  z.object({
    platform: z.literal("amazon"),
    asins: values.optional(),
    sku_prefixes: values.optional(),
    brand: text.optional(),
  }),
  z.object({
    platform: z.literal("shopify"),
    collection_ids: values.optional(),
    tags: values.optional(),
    vendors: values.optional(),
    product_types: values.optional(),
  }),
]);
const duplicate_ack = z.object({ reason: z.string().trim().max(500), similar_to: idText.optional() }).optional();
const group = z.object({ name: text, members: rangesBody });
const line = z.object({ name: text, parent: rangeBody, rule: ruleBody });
const exclude_id = idText.optional();

export const rangeGroupBody = group.extend({ duplicate_ack });
export const rangeGroupPatch = group.partial();
export const productLineBody = line.extend({ duplicate_ack });
export const productLinePatch = line.partial();
export const duplicateQuery = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("range_group"), name: text, members: rangesBody.default([]), exclude_id }),
  z.object({ kind: z.literal("product_line"), parent: rangeBody, rule: ruleBody, exclude_id }),
  z.object({
    kind: z.literal("store_range"),
    external_id: idText,
    platform: z.enum(["amazon", "shopify", "other"]).optional(),
    exclude_id,
  }),
]);

/** From somebody who has been shown what exists already, and creates theirs all the same. */
export type DuplicateAck = NonNullable<z.infer<typeof duplicate_ack>>;
export type OrgDuplicateQuery = z.infer<typeof duplicateQuery>;
export type NewRangeGroup = z.infer<typeof rangeGroupBody>;
export type NewProductLine = z.infer<typeof productLineBody>;
