import { type CallConfig, callConfigEquals, type ToolDeclaration } from "@quorvane-ai/kiv-llm";
import { deepEqualJson, type JsonValue } from "@quorvane-ai/kiv-util-values";

/** Marks the values of a call's configuration that nobody asked for: the model's defaults filled them in. */
export interface AdapterDefaults {
  readonly reasoningEffort?: true;
  readonly maxTokens?: true;
}

/** The model call that the following requests make. */
export interface RequestHeader {
  readonly config: CallConfig;
  readonly adapterDefaults?: AdapterDefaults;
  readonly tools?: readonly ToolDeclaration[];
}

/** The header without members that say nothing. */
export function canonicalHeader(header: RequestHeader): RequestHeader {
  const { config, adapterDefaults, tools } = header;
  const hasDefaults = adapterDefaults?.reasoningEffort === true || adapterDefaults?.maxTokens === true;
  return {
    config,
    ...(hasDefaults && { adapterDefaults }),
    ...(tools !== undefined && tools.length > 0 && { tools }),
  };
}

/** Whether two headers describe the same call. */
export function headerEquals(a: RequestHeader, b: RequestHeader): boolean {
  return (
    callConfigEquals(a.config, b.config) &&
    a.adapterDefaults?.reasoningEffort === b.adapterDefaults?.reasoningEffort &&
    a.adapterDefaults?.maxTokens === b.adapterDefaults?.maxTokens &&
    deepEqualJson((a.tools ?? []) as unknown as JsonValue, (b.tools ?? []) as unknown as JsonValue)
  );
}
