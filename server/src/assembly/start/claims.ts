import { SHARED_RUN_HOOKS } from "../../runs/feature.ts";
import type { Feature } from "../feature.ts";

/** With two claims to one thing, the order of a list would decide. The route table checks the routes. */
export function assertNoClash(features: readonly Feature[]): void {
  const holders = new Map<string, string>();
  for (const feature of features) {
    for (const thing of claimsOf(feature)) {
      const holder = holders.get(thing);
      if (holder !== undefined) throw new Error(`The features "${holder}" and "${feature.name}" both claim ${thing}.`);
      holders.set(thing, feature.name);
    }
  }
}

/** A tool without an offer would reach no role, and nothing would say why. */
export function assertToolsOffered(features: readonly Feature[]): void {
  for (const { name, tools = {}, offers } of features) {
    const tool = Object.keys(tools).find((tool) => !offers?.[tool]?.isFor);
    if (tool) throw new Error(`The feature "${name}" has to say which roles get ${tool}: add offers.${tool}.isFor.`);
  }
}

function claimsOf({
  name,
  files = {},
  tools = {},
  executors = {},
  handlers = {},
  runs = {},
  dashboard,
}: Feature): string[] {
  return [
    `the name "${name}"`,
    // On Windows and macOS, names that differ only in case are one file.
    ...Object.keys(files).map((file) => `the file ${file.toLowerCase()}`),
    ...Object.keys(tools).map((tool) => `the tool ${tool}`),
    ...Object.keys(executors).map((kind) => `the change kind ${kind}`),
    ...Object.keys(handlers).map((handler) => `the task handler ${handler}`),
    ...(dashboard?.sources ?? []).map((source) => `the data source ${source}`),
    ...Object.keys(dashboard?.labels ?? {}).map((type) => `the names of ${type} records`),
    ...Object.keys(runs).flatMap((port) => (SHARED_RUN_HOOKS.has(port) ? [] : `the port ${port} of runs`)),
  ];
}
