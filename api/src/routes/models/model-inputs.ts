import { z } from "zod";

const Name = z.string().trim().max(200);
export const ModelName = Name.min(1);
const Price = z.number().min(0).max(1e6).optional();
const Cap = z.number().min(0).max(1e12).nullish();

/** It is shown and logged, so it carries no credential. */
const Address = z
  .string()
  .trim()
  .max(2000)
  .refine((text) => {
    const url = URL.parse(text);
    return url !== null && /^https?:$/.test(url.protocol) && url.username + url.password + url.search + url.hash === "";
  }, "要写成 http(s) 地址，不带账号、密码和问号后面的参数");

export const SourceInput = z.object({
  kind: z.enum(["quorvane", "openai_compatible", "anthropic_compatible"]).optional(),
  label: Name.min(1).optional(),
  base_url: Address.optional(),
  model: ModelName.optional(),
  models: z.array(ModelName).max(2000).optional(),
  // What a header can't carry would be quoted in the HTTP client's error.
  api_key: z
    .string()
    .trim()
    .regex(/^[!-~]{1,4096}$/, "key 里不能有空格、换行和全角字符")
    .optional(),
  region: z.enum(["cn", "global"]).optional(),
  price_in: Price,
  price_out: Price,
  price_cached: Price,
  price_source: z.enum(["manual", "catalog"]).optional(),
  /** An empty one removes it. */
  embedding_model: Name.optional(),
  transcription_model: Name.optional(),
});
export type SourceInput = z.infer<typeof SourceInput>;

export const DefaultsInput = z.object({
  default: z.string().trim().max(300).optional(),
  by_purpose: z.record(Name.min(1), z.string().trim().max(300)).optional(),
  // A misspelt cap must not pass for "no cap".
  budget: z.strictObject({ per_run: Cap, per_day: Cap, per_month: Cap }).optional(),
  fallback_to_cloud: z.boolean().optional(),
  source_order: z.array(z.string().max(200)).max(200).optional(),
});
export type DefaultsInput = z.infer<typeof DefaultsInput>;

export const ImageDefaultInput = z.object({
  /** `null` leaves the choice to the server. */
  provider_id: Name.min(1).nullable(),
  generate: ModelName.optional(),
  edit: ModelName.optional(),
});
export type ImageDefaultInput = z.infer<typeof ImageDefaultInput>;
