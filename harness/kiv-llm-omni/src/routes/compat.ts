/*
 * Checks compatibility switches against the gates that the catalog keeps for each protocol, then
 * merges them for one model. The first check asks whether any supported protocol offers a switch
 * and whether the value fits. The merge asks the narrower question of whether the model's own
 * protocol offers it, and so relies on the values having been checked before.
 */
import { LlmError } from "@quorvane-ai/kiv-llm";
import type { CompatSwitch, Model, ModelCompat, ProtocolId } from "@quorvane-ai/kiv-llm-client";
import { catalog, supportedProtocols } from "../client.ts";

/** Compatibility switches as a person wrote them. */
type Switches = Readonly<Record<string, unknown>>;

/** What is wrong with one route or one model. The others stay usable. */
export class ConfigFault extends LlmError {
  constructor(message: string) {
    super(message, "INVALID_CONFIG");
  }
}

/** Refuses a switch that can't be set on any protocol, and a value that its switch doesn't take. */
export function assertOfferedCompatFields(site: string, switches: Switches): void {
  const { COMPAT_CHOICES, COMPAT_GATES } = catalog();
  for (const [field, value] of Object.entries(switches)) {
    const fault = (words: string) => new ConfigFault(`${site} sets compat "${field}"${words}`);
    if (protocolsOffering(field).length === 0) {
      // Tells a switch that some protocol declares but none offers from one that no protocol
      // knows, as the advice differs.
      const isDeclared = Object.values(COMPAT_GATES).some((gate) => Object.hasOwn(gate, field));
      const offered = [...new Set(supportedProtocols().flatMap(offeredBy))].join(", ");
      throw fault(
        isDeclared
          ? ", which is not configurable here: omni's installed catalog sets it for the vendors that need it, so name that provider as the route instead"
          : `, which no wire protocol declares; the configurable switches are ${offered}`,
      );
    }
    if (value == null) {
      throw fault(
        " with no value; give it one, or remove the key to leave the field to the next layer — the installed catalog entry, then omni's own detection",
      );
    }
    // A switch without listed choices is a plain yes or no. The comparison is strict, so the text
    // "true" is refused.
    const choices = (COMPAT_CHOICES as Partial<Record<string, readonly unknown[]>>)[field] ?? [true, false];
    if (!choices.includes(value)) throw fault(` to a value that it does not take; use one of ${choices.join(", ")}`);
  }
}

/** A model's switches: the catalog's, under those of the route that its protocol takes, under its own. */
export function resolveModelCompat(
  { id, api }: Pick<Model, "id" | "api">,
  base: Model | undefined,
  ofRoute: Switches,
  ofModel: Switches,
): ModelCompat {
  const offered = offeredBy(api);
  const stray = Object.keys(ofModel).find((field) => !offered.includes(field));
  if (stray !== undefined) {
    throw new ConfigFault(
      `model "${id}" sets compat "${stray}", but its api is "${api}", which does not take it; that switch exists on ` +
        `${protocolsOffering(stray).join(", ")}, and "${api}" offers ${offered.join(", ") || "no configurable compat"}`,
    );
  }
  // A route's models may speak different protocols, so a switch that this one doesn't take is
  // dropped here, whereas the model's own stray switch is a fault.
  const inherited = Object.entries(ofRoute).filter(([field]) => offered.includes(field));
  // Later spreads win: with true in the catalog, false on the route and true on the model, the
  // result is true. The catalog's switches belong to the catalog's protocol, so they are left out
  // when the model is set to another.
  return { ...(base?.api === api && base.compat), ...Object.fromEntries(inherited), ...ofModel };
}

function offeredBy(api: ProtocolId): string[] {
  const gate = catalog().COMPAT_GATES[api];
  return Object.keys(gate).filter((field) => gate[field as CompatSwitch] === "offer");
}

function protocolsOffering(field: string): ProtocolId[] {
  return supportedProtocols().filter((api) => offeredBy(api).includes(field));
}
