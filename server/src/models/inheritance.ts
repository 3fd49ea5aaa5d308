/*
 * Decides whose model settings hold for a brand: its own, or those of its company's first brand.
 * Which brand that is gets settled once, on opening, while the switch is read from the shared file
 * at each question. So effectiveSettings can change its answer between two calls.
 */
import { ApiError } from "@plenvaro/api";
import { z } from "zod";
import type { Brand } from "../assembly/brand.ts";
import type { Feature } from "../assembly/feature.ts";
import { BRANDS_FILE } from "./files.ts";
import type { ModelSettings } from "./settings/model-settings.ts";

const BrandsDocument = z.object({ version: z.literal(1), inherit_org: z.record(z.string(), z.boolean()) });

/** An added brand follows the model settings of its company's first brand, until its owner switches that off. */
export interface Inheritance {
  /** Nothing for that first brand itself. */
  readonly company_id: string | undefined;
  inheritsOrg(): boolean;
  setInheritsOrg(inherits: boolean): void;
  effectiveSettings(): ModelSettings;
}

export async function openInheritance(
  { id, server }: Brand,
  feature: Feature<{ settings: ModelSettings }>,
  own: ModelSettings,
): Promise<Inheritance> {
  const file = server.openJsonFile<z.infer<typeof BrandsDocument>>(BRANDS_FILE, {
    initial: { version: 1, inherit_org: {} },
    parse: (json) => BrandsDocument.parse(json),
  });
  const org_id = server.identity.getWorkspace(id)?.org_id;
  const first = org_id === undefined ? undefined : server.identity.brandsOf(org_id)[0]?.id;
  // With the company's brands [a, b], opening b gives "a" and opening a gives undefined. The first
  // brand therefore waits for no other in the next step, and the chain of installs ends there.
  const company_id = first === id ? undefined : first;
  const atInstall = company_id === undefined ? undefined : await server.brands.forWorkspace(company_id).use(feature);
  // Only a stored false stops the following; a brand without an entry follows.
  const inheritsOrg = (): boolean => company_id !== undefined && file.read().inherit_org[id] !== false;

  return {
    company_id,
    inheritsOrg,
    setInheritsOrg(inherits) {
      if (company_id === undefined) throw new ApiError("invalid_input", "这是公司的第一个品牌，它的模型设置就是公司的");
      // The file holds the choices of other brands too, so they are spread in before this one is
      // replaced.
      file.write({ version: 1, inherit_org: { ...file.read().inherit_org, [id]: inherits } });
    },
    effectiveSettings() {
      if (company_id === undefined || !inheritsOrg()) return own;
      // The company's brand may have been disposed and built anew since.
      return (server.brands.peek(company_id)?.peek(feature) ?? atInstall)?.settings ?? own;
    },
  };
}
