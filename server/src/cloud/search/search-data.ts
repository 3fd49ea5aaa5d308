/*
 * Answers searches and questions to AI assistants by one of two ways: through the cloud for
 * credits, or through an outside provider with the brand's own key. The settings hold the choice
 * and the provider and are read at each call, so a change counts from the next one. The key lies
 * apart in the secrets, together with the provider it belongs to, and is given out just when that
 * matches the provider asked for.
 */
import type { SearchSettingsView, SerpAnswer } from "@plenvaro/api/routes/cloud/search";
import type { Actor } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import { z } from "zod";
import type { BrandSecrets } from "../../secrets/brand-secrets.ts";
import type { CloudPort } from "../cloud-port.ts";
import type { CloudSettings } from "../settings.ts";
import { officialFailure, SearchDataError } from "./search-data-error.ts";
import { type AiProbe, CLAUDE_GEO_MODEL, SEARCH_DATA_PROVIDERS, type SearchProvider } from "./search-provider.ts";
import { normalizeSerpQuery } from "./serp-query.ts";

/**
 * There is one place for a key, so storing one for a second provider replaces that of the first.
 */
const KEY_SECRET_ID = "search-data:own-key";
const SEARCH_TIMEOUT_MS = 60_000;
const NOT_CONFIGURED = "还没有配搜索数据。去「设置 → 账号与积分」打开官方数据接口，或者填自己的 key。";
const NO_ADAPTER = "这个版本还接不了这家服务商。";

/**
 * The loose object lets fields beside `items` through to the caller. A page that names no credits
 * counts as 0.
 */
const Page = z.looseObject({ items: z.array(z.unknown()), credits: z.number().default(0) });
const Answers = z.object({ results: z.array(z.unknown()) });

export interface SearchDataOptions {
  cloud: CloudPort;
  secrets: BrandSecrets;
  clock: Clock;
  settings: { read(): CloudSettings["search"]; write(search: CloudSettings["search"]): void };
  searchProviderOf(provider: string): SearchProvider | undefined;
}

export interface OwnKeyInput {
  provider?: string | undefined;
  api_key?: string | undefined;
}

/** Search result pages and the answers of AI assistants: from the cloud for credits, or with the brand's own key. */
export class SearchDataService {
  private readonly options: SearchDataOptions;

  constructor(options: SearchDataOptions) {
    this.options = options;
  }

  settings(): SearchSettingsView {
    const { choice, provider } = this.options.settings.read();
    // The view says whether there is a key for the chosen provider, but doesn't contain it.
    return { choice, provider, has_key: this.storedKey(provider) !== undefined, providers: [...SEARCH_DATA_PROVIDERS] };
  }

  setChoice(choice: SearchSettingsView["choice"]): SearchSettingsView {
    const { settings } = this.options;
    // "byo" is accepted here even when no key is stored. The next search then fails in `own` with
    // `not_configured`.
    settings.write({ ...settings.read(), choice });
    return this.settings();
  }

  /** Without a key, the one that is stored stays, if it is this provider's. */
  setByo({ provider = "", api_key }: OwnKeyInput): SearchSettingsView {
    const { secrets, settings } = this.options;
    // A missing provider has become an empty string, which isn't in the list, so it is refused
    // here as well.
    if (!SEARCH_DATA_PROVIDERS.includes(provider)) {
      throw new SearchDataError("invalid_input", `服务商只认 ${SEARCH_DATA_PROVIDERS.join(" / ")}。`);
    }
    const key = api_key?.trim();
    // The key has to be stored before the next line, which reads it back to decide on the choice.
    // One of blanks alone counts as not given.
    if (key) secrets.put(KEY_SECRET_ID, { provider, api_key: key });
    // The choice moves to "byo" only if a key for this provider is there. With a key stored for
    // "serper", choosing "serpapi" without a key changes the provider and leaves the choice as it
    // was; the old key stays in place and works again after a switch back.
    const choice = this.storedKey(provider) === undefined ? settings.read().choice : "byo";
    settings.write({ choice, provider });
    return this.settings();
  }

  clearByo(): SearchSettingsView {
    const { secrets, settings } = this.options;
    if (secrets.available) secrets.remove(KEY_SECRET_ID);
    const { choice } = settings.read();
    // The provider is left out on purpose of the write, so it is cleared with the key. A choice of
    // "byo" falls back to "official", while "none" stays "none".
    settings.write({ choice: choice === "byo" ? "official" : choice });
    return this.settings();
  }

  /** It never throws. */
  async testByo(input: OwnKeyInput): Promise<{ ok: boolean; message: string }> {
    const provider = input.provider ?? this.options.settings.read().provider;
    const adapter = provider === undefined ? undefined : this.options.searchProviderOf(provider);
    if (!adapter) return { ok: false, message: "先选一家服务商。" };
    // The key that was typed in comes first, so it can be tried before it is saved. A blank one
    // falls back to the stored key, provided that is for the same provider.
    const key = input.api_key?.trim() || this.storedKey(provider);
    if (!key) return { ok: false, message: "先填 key。" };
    try {
      await adapter.test(key, fetchWithKey);
      return { ok: true, message: "通了。这把 key 能用。" };
    } catch (error) {
      const said = error instanceof SearchDataError ? error.message : "没通。";
      // A provider's message may quote the key, so each occurrence is blanked out before the text
      // is shown.
      return { ok: false, message: said.replaceAll(key, "…") };
    }
  }

  async serp(input: unknown, caller?: Actor): Promise<SerpAnswer> {
    // This comes before the way is chosen, so a malformed query is refused without a request, and
    // both ways get the same form.
    const query = normalizeSerpQuery(input);
    const { clock } = this.options;
    if (this.route() === "official") {
      const { credits, ...page } = await this.askCloud("/v1/search/serp", query, Page, caller);
      // The fields after the spread win over fields of the same name in the page, so `query`,
      // `fetched_at` and `source` are set here.
      return { ...page, query, fetched_at: clock.now(), source: "official", credits };
    }
    const { provider, adapter, key } = this.own();
    // Passing `normalizeSerpQuery` doesn't mean that this provider has the engine: one that lists
    // just "google" is not asked about "bing".
    if (!adapter.engines.includes(query.engine)) {
      throw new SearchDataError("unsupported", `你选的服务商查不了 ${query.engine}。`);
    }
    const page = await adapter.serp(query, key, fetchWithKey);
    return { ...page, query, fetched_at: clock.now(), source: `byo:${provider}`, credits: 0 };
  }

  async aiAnswers(probe: AiProbe, caller?: Actor): Promise<unknown[]> {
    if (this.route() === "official")
      return (await this.askCloud("/v1/search/ai-answers", probe, Answers, caller)).results;
    const { adapter, key } = this.own();
    // `aiAnswers` is optional for a provider, unlike `serp`, so it has to be looked for before the
    // call.
    if (!adapter.aiAnswers) throw new SearchDataError("unsupported", "你选的服务商问不了 AI 助手。");
    return adapter.aiAnswers(probe, key, fetchWithKey);
  }

  /** Whether the provider still offers the model that is watched. The caller keeps the answer for the day. */
  async claudeModelCheck(): Promise<{ ok: true } | { ok: false; reason: string }> {
    if (this.route() !== "byo") return { ok: true };
    try {
      const { adapter, key } = this.own();
      // A provider that can't list its models leaves nothing to compare, and that counts as a
      // pass.
      if (!adapter.models) return { ok: true };
      const models = await adapter.models("claude", key, fetchWithKey);
      return models.includes(CLAUDE_GEO_MODEL)
        ? { ok: true }
        : { ok: false, reason: "清单里没有我们用的那个 Claude 模型" };
    } catch {
      // A missing key or adapter ends here too, not just a failed request, so this answer doesn't
      // prove that the model is gone.
      return { ok: false, reason: "这次查不到模型清单" };
    }
  }

  private route(): SearchSettingsView["choice"] {
    return this.options.settings.read().choice;
  }

  private own(): { provider: string; adapter: SearchProvider; key: string } {
    const { provider } = this.options.settings.read();
    const key = this.storedKey(provider);
    // "none" is refused even if a key is still stored. Past this check, `provider` and `key` are
    // both known to be set, as the return type promises.
    if (this.route() === "none" || provider === undefined || key === undefined) {
      throw new SearchDataError("not_configured", NOT_CONFIGURED);
    }
    const adapter = this.options.searchProviderOf(provider);
    if (!adapter) throw new SearchDataError("unsupported", NO_ADAPTER);
    return { provider, adapter, key };
  }

  /** A key is for the provider with which it was stored, and for no other. */
  private storedKey(provider: string | undefined): string | undefined {
    const { secrets } = this.options;
    // A secret store that isn't available reads as having no key, so callers see "not configured"
    // and not a failure of the store.
    const stored = secrets.available && secrets.record(KEY_SECRET_ID) ? secrets.get(KEY_SECRET_ID) : undefined;
    return stored && stored.provider === provider ? stored.api_key : undefined;
  }

  private async askCloud<Value>(
    path: string,
    body: unknown,
    schema: z.ZodType<Value>,
    caller: Actor | undefined,
  ): Promise<Value> {
    const init = { body, timeout_ms: SEARCH_TIMEOUT_MS, ...(caller && { caller }) };
    const answer = await this.options.cloud.call(path, init);
    // The whole answer is passed as the body, because `officialFailure` reads `code`, `message`
    // and `details` from it.
    if (!answer.ok) throw officialFailure(answer.status, answer);
    // `safeParse` doesn't throw on data of the wrong shape but leaves `data` undefined, which
    // becomes a `provider_error` on the next line.
    const { data } = schema.safeParse(answer.data);
    if (data === undefined) throw new SearchDataError("provider_error", "Plenvaro官方数据接口的回答读不懂。");
    return data;
  }
}

/** A redirect would carry the key to whichever site it names. */
const fetchWithKey: typeof fetch = (url, init) =>
  fetch(url, {
    ...init,
    redirect: "error",
    signal: AbortSignal.any([AbortSignal.timeout(SEARCH_TIMEOUT_MS), ...(init?.signal ? [init.signal] : [])]),
  });
