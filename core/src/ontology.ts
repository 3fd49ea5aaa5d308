import { existsSync, readFileSync } from "node:fs";
import { bareToolName } from "@plenvaro/contracts/runs";
import { HarnessError } from "@quorvane-ai/kiv-error";

/** A kind of record that agents can read. */
export interface OntologyObject {
  id: string;
  label: string;
  /** Its domain in the role policy, where that is not its id. */
  domain?: string;
  /** Where the truth about it lies. */
  source: string;
  freshness: string;
  range: string;
}

export interface OntologyAction {
  /** A tool's name, with or without a namespace. */
  id: string;
  /** The bare name of the tool that performs it. */
  tool: string;
  /** "write" changes something; any other value reads. */
  access: string;
  object: string;
}

export interface OntologyRegistry {
  objects: OntologyObject[];
  actions: OntologyAction[];
}

export type ToolGroup = "action" | "knowledge" | "object";

export class OntologyUnavailableError extends HarnessError {
  declare readonly code: "unsupported";

  constructor() {
    super("这个运行环境里没有本体登记表文件（比如 Cloudflare Workers），ontology() 不可用。", "unsupported");
  }
}

const KNOWLEDGE_WORDS = /knowledge|polic(?:y|ies)|(?<![a-z])(?:facts?|faqs?)(?![a-z])/;
const READ_PREFIXES = /^(?:get|list|read|search|query|find|fetch|lookup)_/;

let shipped: OntologyRegistry | undefined;

/** The registry that ships with the server, read on first use. A feature adds its rows to ontology.json. */
export function ontology(): OntologyRegistry {
  shipped ??= readOntology(URL.parse("ontology.json", import.meta.url));
  return shipped;
}

/** `file` is null in a bundle for a runtime without files, where a module has no address. */
export function readOntology(file: URL | null): OntologyRegistry {
  if (file === null || !existsSync(file)) throw new OntologyUnavailableError();
  return JSON.parse(readFileSync(file, "utf8")) as OntologyRegistry;
}

/** A tool that the registry doesn't know is judged by its name, and in doubt changes something. */
export function toolGroup(name: string, registry: Pick<OntologyRegistry, "actions"> = ontology()): ToolGroup {
  const bare = bareToolName(name);
  const { actions } = registry;
  const action =
    actions.find(({ id }) => id === name) ??
    actions.find(({ id }) => bareToolName(id) === bare) ??
    actions.find(({ tool }) => tool === bare);
  if (action?.access === "write") return "action";
  if (action) return action.object === "fact_card" ? "knowledge" : "object";
  if (KNOWLEDGE_WORDS.test(bare.toLowerCase())) return "knowledge";
  return READ_PREFIXES.test(bare.toLowerCase()) ? "object" : "action";
}
