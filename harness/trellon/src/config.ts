interface ConfigIssue {
  readonly message: string;
  readonly path?: readonly (PropertyKey | { readonly key: PropertyKey })[] | undefined;
}

type ConfigResult<Output> =
  | { readonly value: Output; readonly issues?: undefined }
  | { readonly issues: readonly ConfigIssue[] };

/** What the framework needs of a schema: the Standard Schema interface. */
export interface ConfigSchema<Input = unknown, Output = Input> {
  readonly "~standard": {
    readonly validate: (value: unknown) => ConfigResult<Output> | Promise<ConfigResult<Output>>;
    readonly types?: { readonly input: Input; readonly output: Output } | undefined;
  };
}

/** A plugin's configuration doesn't fit its schema. */
export class ValidationError extends Error {
  override readonly name = "ValidationError";
  readonly issues: readonly ConfigIssue[];

  constructor(issues: readonly ConfigIssue[]) {
    super(["invalid config:", ...issues.map(describeIssue)].join("\n"));
    this.issues = issues;
  }
}

/** The config that a plugin receives: checked and completed by its schema when it has one. */
export function resolveConfig(runtime: { Config?: ConfigSchema | undefined }, config: unknown): unknown {
  if (!runtime.Config) return config;
  const result = runtime.Config["~standard"].validate(config);
  if (result instanceof Promise) {
    result.catch(() => undefined); // The answer comes too late to matter.
    throw new TypeError("Async config validation is not supported");
  }
  if (result.issues) throw new ValidationError(result.issues);
  return result.value;
}

function describeIssue({ message, path }: ConfigIssue): string {
  if (!path || path.length === 0) return `  - ${message}`;
  const keys = path.map((element) => String(typeof element === "object" ? element.key : element));
  return `  - ${message} (at ${keys.join(".")})`;
}
