/*
 * Puts one small question to a source to learn whether it answers or can read a picture, or
 * fetches its list of models. Both tests run through askOnce(), which checks halt and budget,
 * calls the provider directly, books the tokens and turns a provider's failure into a failed test
 * instead of an exception. Nothing is stored here: withTest() returns a changed settings document,
 * and writing it is left to the caller.
 */
import { randomUUID } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";
import {
  type ChatMessage,
  GatewayError,
  ProviderError,
  readsVisionProbe,
  type TokenUsage,
  visionProbePng,
} from "@plenvaro/model-gateway";
import type { Brand } from "../../assembly/brand.ts";
import type { BrandGateway } from "../brand-gateway.ts";
import type { SettingsDocument, SourceTest } from "../settings/settings-document.ts";
import { entryOf } from "../settings/tables.ts";
import type { UsableSource } from "../sources/selection.ts";

const PROBE_TIMEOUT_MS = 60_000;
/** Room for a model that thinks although it was asked not to. */
const PROBE_OUTPUT_TOKENS = 256;
/** With these a model that takes no pictures refuses one. Any other failure says nothing about its eyes. */
const PICTURE_REFUSALS = [400, 415, 422];

interface Probe {
  brand: Brand;
  gateway: BrandGateway;
  actor: Actor;
  source: UsableSource;
  /** By default the source's main one. */
  model?: string | undefined;
}

/**
 * The reply itself is dropped, since any completed answer counts as a pass.
 */
export async function probeSource(probe: Probe): Promise<SourceTest> {
  const { test } = await askOnce(probe, "Reply with the single word: ok");
  return test;
}

export async function probeVision(probe: Probe): Promise<SourceTest> {
  const { test, text } = await askOnce(probe, [
    { type: "text", text: "Which word is written in this picture? Reply with that word alone." },
    { type: "image", mime: "image/png", data: visionProbePng().toString("base64") },
  ]);
  // A 400 yields a verdict, judged on an empty text. A 429, a timeout or a failure without a
  // status yields none, and the test goes back without a vision field.
  const hasVerdict = test.ok || PICTURE_REFUSALS.includes(test.status ?? 0);
  return hasVerdict ? { ...test, vision: { [test.model]: readsVisionProbe(text) } } : test;
}

/** What earlier tests found out about the models' eyes stays. */
export function withTest(document: SettingsDocument, id: string, test: SourceTest): SettingsDocument {
  // Merged model by model with the newest verdict winning: { a: true } and then { b: false } gives
  // both. The other fields of the former test are replaced.
  const vision = { ...entryOf(document.tests, id)?.vision, ...test.vision };
  return { ...document, tests: { ...document.tests, [id]: { ...test, vision } } };
}

export async function listModelsOf({ brand, gateway, actor, source }: Probe): Promise<string[]> {
  refuseUnderHalt(brand);
  const { providers, subscription } = gateway.setup();
  try {
    if (source.kind === "openai-codex") await subscription.refreshOnline(actor.person_id);
    // Falls back to the subscription's catalogue when the provider has no listModels or it answers
    // with nothing. An empty list is an answer and stays empty.
    const listed = (await providers.providerOf(source, source.model).listModels?.()) ?? subscription.catalog();
    return listed.map(({ id }) => id);
  } catch (error) {
    throw error instanceof ProviderError ? new ApiError("provider_error", `读不到模型清单：${error.message}`) : error;
  }
}

/** Asks the provider itself, since the gateway would retry and let another source answer. It is booked all the same. */
async function askOnce(probe: Probe, content: ChatMessage["content"]): Promise<{ test: SourceTest; text: string }> {
  const { brand, gateway, actor, source, model = source.model } = probe;
  refuseUnderHalt(brand);
  // The call below goes round the gateway, so a frozen budget has to be caught here.
  if (gateway.gateway().budget({ workspace_id: brand.id })?.frozen) {
    throw new ApiError("budget_exhausted", "模型预算已经用完，调高上限后再测");
  }
  const { person_id, assignment_id = "none", role_id = "none" } = actor;
  // An id of its own for each test, so that what is booked can be told from other runs.
  const run_id = `model_test_${randomUUID()}`;
  const meta = { workspace_id: brand.id, person_id, assignment_id, role_id, run_id, purpose: "model_test" };
  const provider = gateway.setup().providers.providerOf(source, model);
  const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS);
  const started = performance.now();
  // A function, so that time and duration are taken when the call has ended, not when it starts.
  const facts = () => ({ at: brand.clock.now(), model, duration_ms: Math.round(performance.now() - started) });
  const book = (usage: TokenUsage): void => gateway.gateway().recordExternal({ meta, model: provider.ref, usage });
  try {
    const request = { meta, signal, thinking: "off", max_output_tokens: PROBE_OUTPUT_TOKENS } as const;
    const { text, usage } = await provider.complete({ ...request, messages: [{ role: "user", content }] });
    book(usage);
    return { test: { ok: true, ...facts() }, text };
  } catch (error) {
    // A call that failed may have used tokens all the same, and these are booked when the error
    // reports them.
    if (error instanceof ProviderError && error.usage) book(error.usage);
    // Comes before the look at the error's type, because an abort may surface as an error of
    // another kind.
    if (signal.aborted)
      return { test: { ok: false, ...facts(), code: "timeout", error: "等了一分钟也没有回应" }, text: "" };
    // Errors of other types say nothing about the source, so they are thrown on and not recorded
    // as a failed test.
    if (!(error instanceof ProviderError || error instanceof GatewayError)) throw error;
    const status = error instanceof ProviderError ? error.status : undefined;
    return { test: { ok: false, ...facts(), status, code: error.code, error: cutText(error.message, 300) }, text: "" };
  }
}

/**
 * Called outside the try blocks, so a halt reaches the caller as an error and does not count as a
 * failed test.
 */
function refuseUnderHalt({ halt }: Brand): void {
  if (halt.isHalted("model")) throw new GatewayError("halted", "model calls halted", { by: "halt", scope: "model" });
}
