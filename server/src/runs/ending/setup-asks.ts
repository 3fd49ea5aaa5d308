/*
 * Gathers what a run lacks from the answers of its tools. `withLack` takes the block so far and
 * one answer, and gives a new block with both, so it is to be called with its own last result.
 * `askedOf` reads the agent's words out of an answer, and `joined` lays them over those from
 * earlier answers.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { RunBlock } from "./blocked-run.ts";

/** What one tool answer says about the setting that it lacks, in the agent's words or the tool's. */
export interface SetupWords {
  why?: string;
  /** By field. */
  suggestions?: Record<string, string>;
  /**
   * By field as well, and read from `suggestion_why`.
   */
  reasons?: Record<string, string>;
  /** The setting is there, and is to become another. */
  change?: true;
}

export function askedOf(data: unknown): SetupWords {
  const { setup_why, suggestions, suggestion_why, change } = membersOf(data);
  const why = textOf(setup_why);
  return {
    ...(why && { why }),
    ...textsAs("suggestions", suggestions),
    ...textsAs("reasons", suggestion_why),
    ...(change === true && { change }),
  };
}

/**
 * Any tool can answer that a setting or a connection is missing: with `needs_setup` and `setup_name`, or with
 * `needs_connection` and `connection_name`. Gives what the run lacks altogether.
 */
export function withLack(block: RunBlock | undefined, data: unknown): RunBlock | undefined {
  const { needs_setup, setup_name, needs_connection, connection_name, missing_credential } = membersOf(data);
  const [target, service] = [textOf(needs_setup), textOf(needs_connection)];
  // An answer that names neither leaves the block as it was.
  if (!target && !service) return block;
  const { needs = [], targets = [], asked = {} } = block ?? {};
  const words = askedOf(data);
  // One answer can name both. Where the name to show is missing, the id takes its place.
  const names = [service && (textOf(connection_name) ?? service), target && (textOf(setup_name) ?? target)];
  const connections = [
    ...new Set([...listed(block?.block.connections), ...names.filter((name) => name !== "" && name)]),
  ];
  const allNeeds = [...new Set([...needs, ...(service ? [service] : [])])];
  // Once an earlier answer has set this reason, later ones keep it.
  const isUnauthorised = missing_credential === true || block?.block.reason === "missing_credential";
  // A missing connection outranks a missing setting. A setting alone gives "needs_setup", and when
  // a later answer lacks a connection too, the whole block turns to "missing_connection".
  const reason = allNeeds.length === 0 ? "needs_setup" : isUnauthorised ? "missing_credential" : "missing_connection";
  return {
    block: { reason, connections: connections.filter((name) => typeof name === "string") },
    needs: allNeeds,
    targets: [...new Set([...targets, ...(target ? [target] : [])])],
    asked: target || words.why ? joined(asked, target ?? "", words) : asked,
  };
}

/**
 * A new `why` replaces the old one. Suggestions and reasons are kept by setting: new texts replace
 * all earlier ones for the same target and leave other targets alone. Without a target only `why`
 * is taken over.
 */
function joined(asked: JsonObject, target: string, { why, suggestions, reasons, change }: SetupWords): JsonObject {
  const withOwn = (member: string, texts: Record<string, string> | undefined): JsonObject =>
    texts && target ? { [member]: { ...membersOf(asked[member]), [target]: texts } } : {};
  return {
    ...asked,
    ...(why && { why }),
    ...withOwn("suggestions", suggestions),
    ...withOwn("reasons", reasons),
    ...(change && target && { changes: [...new Set([...listed(asked.changes), target])] }),
  };
}

function listed(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];
}

/**
 * Entries that aren't text are dropped. If none is left the member is missing altogether, so that
 * `joined` keeps the texts it already has.
 */
function textsAs(member: "suggestions" | "reasons", value: unknown): Pick<SetupWords, typeof member> {
  const texts = Object.entries(membersOf(value)).flatMap(([key, text]) =>
    typeof text === "string" ? [[key, text]] : [],
  );
  return texts.length > 0 ? { [member]: Object.fromEntries(texts) } : {};
}
