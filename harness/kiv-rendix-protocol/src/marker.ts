import { assertName } from "./names.ts";

/** Tells which resources of one kind a call touches, from the call's wire arguments in parameter order. */
export type ResourceReader = (...args: never[]) => unknown;
export type ResourceReaders = Readonly<Record<string, ResourceReader>>;

/** On what a method is called: the service itself, or the service as seen from a context that an extra argument names. */
export type RemoteInvocationKind = { readonly kind: "direct" } | { readonly kind: "context"; readonly context: string };

/** How a method can be called remotely. */
export interface RemoteMark {
  readonly exportName?: string;
  readonly mode?: "stream";
  readonly invocation: RemoteInvocationKind;
  readonly resources?: ResourceReaders;
}

export interface RemoteScopeOptions {
  readonly name?: string;
  readonly resources?: ResourceReaders;
}

export interface RemoteOptions extends RemoteScopeOptions {
  readonly mode?: "stream";
}

/** Marks a method as an endpoint, under its own name or another. */
export function Remote(option?: string | RemoteOptions): RemoteMark {
  const requirement = 'Remote options require name, mode: "stream", or resources';
  return Object.freeze({
    ...optionsOf(option, ["name", "mode", "resources"], requirement),
    invocation: Object.freeze({ kind: "direct" }),
  });
}

/** Marks a method as an endpoint that runs in a context of the kind `key`, such as an agent's. It is never a stream. */
export function RemoteScope(key: string, option?: string | RemoteScopeOptions): RemoteMark {
  assertName("Scope key", key);
  const requirement = "RemoteScope options require name or resources";
  return Object.freeze({
    ...optionsOf(option, ["name", "resources"], requirement),
    invocation: Object.freeze({ kind: "context", context: key }),
  });
}

function optionsOf(
  option: string | RemoteOptions | undefined,
  accepted: readonly string[],
  requirement: string,
): Omit<RemoteMark, "invocation"> {
  if (option === undefined) return {};
  const options: RemoteOptions = typeof option === "string" ? { name: option } : option;
  if (typeof options !== "object" || options === null) {
    throw new TypeError("rendix-protocol: Remote decorator context is missing");
  }
  if (!areValid(options, accepted)) throw new TypeError(`rendix-protocol: ${requirement}`);
  const { name, mode, resources } = options;
  if (name !== undefined) assertName("Remote export name", name);
  return {
    ...(mode !== undefined && { mode }),
    ...(name !== undefined && { exportName: name }),
    ...(resources !== undefined && { resources: readersOf(resources) }),
  };
}

function areValid(options: RemoteOptions, accepted: readonly string[]): boolean {
  const keys = Reflect.ownKeys(options);
  const areKnown = keys.every((key) => typeof key === "string" && accepted.includes(key));
  return areKnown && keys.length > 0 && (options.mode === undefined || options.mode === "stream");
}

function readersOf(resources: ResourceReaders): ResourceReaders {
  const entries = Object.entries(resources);
  if (entries.length === 0) throw new TypeError("rendix-protocol: Remote resources require at least one reader");
  for (const [kind, reader] of entries) {
    if (typeof reader === "function") continue;
    throw new TypeError(`rendix-protocol: Remote resource reader "${kind}" must be a function`);
  }
  return Object.freeze({ ...resources });
}
