/*
 * Carries out theme work by running the Shopify CLI in one directory per shop below `workdir` and
 * turning its output into summaries, reports or a `ShopifyThemeError`. Commands that talk to the
 * shop go through `tryAuthed`, which fetches the token and looks for an identity challenge;
 * `runAuthed` adds that a nonzero exit code throws. These, and also `status` and `check`, which
 * pass no token, end in `runAt`, where the tool is started. Pull and push work in the same
 * directory unless a pull names its own path, so a push sends what an earlier pull left there.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { JsonObject } from "@plenvaro/contracts";
import { textOf } from "@plenvaro/contracts/lenient";
import { jsonInAnswer } from "@plenvaro/contracts/text";
import type { Variables } from "@plenvaro/core/command-line";
import { scrubOutput } from "../../assembly/known-secrets.ts";
import { normalizeShopDomain, ShopifyBrokerError } from "../../connections/index.ts";
import { parseCheck, type ThemeCheckReport } from "./check-report.ts";
import { cliFailure, hasFatalError, readCliJson } from "./failures.ts";
import { identityChallengeOf, verifyNeededText } from "./identity-challenge.ts";
import { partialPushText, pushedFrom } from "./push.ts";
import { defaultRun, type RunShopify, type ShopifyRun, THEME_CLI_INSTALL } from "./run-shopify.ts";
import { ShopifyThemeError } from "./theme-error.ts";
import { type ThemeSummary, toThemeSummary } from "./theme-summary.ts";

export interface ShopifyThemeOptions {
  /** Each shop's theme files lie in a directory below it. */
  workdir: string;
  /** Of the tool, without a shop. */
  env: () => Promise<Variables>;
  /** The shop's access token for themes. Without one, the tool uses the login that a person made. */
  tokenOf?: (shop: string) => Promise<string | undefined>;
  /**
   * Replaces the way the tool is started. The default looks for the command on the PATH and throws
   * `cli_missing` or `timeout` itself, so a nonzero `code` reaches this module only from a tool
   * that did start.
   */
  run?: RunShopify;
  /** For a check; the other commands talk to the shop, and may take longer. */
  timeoutMs?: number;
  emit: (type: "shopify.theme_duplicated" | "shopify.theme_command", payload: JsonObject) => void;
  scrub?: (text: string) => string;
}

export interface ShopifyThemeStatus {
  installed: boolean;
  version?: string;
  reason?: string;
  install_command: string;
}

/** Theme work on a shop, through Shopify's own tool. Only unpublished copies are changed: what customers see stays. */
export interface ShopifyTheme {
  status(): Promise<ShopifyThemeStatus>;
  /** The live theme's files, unless another one is named. `only` fetches some of them, as for a quick look. */
  pull(input: { shop: string; theme_id?: string; only?: readonly string[]; path?: string }): Promise<{ path: string }>;
  duplicate(input: { shop: string; theme_id: string; name: string }): Promise<{ theme_id: string; theme_name: string }>;
  rename(input: { shop: string; theme_id: string; name: string }): Promise<void>;
  /** Makes a new copy in the shop from the local files. */
  pushUnpublished(input: { shop: string; name: string }): Promise<ThemeSummary>;
  check(input: { shop: string }): Promise<ThemeCheckReport>;
  /** Where the shop's theme files lie. */
  workspaceOf(shop: string): string;
}

/**
 * Shop and token travel in the environment and not among the arguments, so the token doesn't
 * appear in the tool's command line.
 */
const STORE_VARIABLE = "SHOPIFY_FLAG_STORE";
const TOKEN_VARIABLE = "SHOPIFY_CLI_THEME_TOKEN";
/** The tool wants a shop even for telling its version. */
const PLACEHOLDER_SHOP = "your-store.myshopify.com";
const STATUS_TIMEOUT_MS = 30_000;
const CHECK_TIMEOUT_MS = 2 * 60_000;
/**
 * Ten minutes for whatever goes through `tryAuthed`. The `timeoutMs` option doesn't change this
 * limit; it applies to `check` alone.
 */
const TRANSFER_TIMEOUT_MS = 10 * 60_000;

export function createShopifyTheme({
  workdir,
  env,
  tokenOf,
  run = defaultRun(),
  timeoutMs = CHECK_TIMEOUT_MS,
  emit,
  scrub = scrubOutput,
}: ShopifyThemeOptions): ShopifyTheme {
  // A shop name that is refused throws `invalid_input` here, before a path is built from it.
  const workspaceOf = (shop: string): string => join(workdir, shopDomain(shop));

  const runAt = async (cwd: string, shop: string, token: string | undefined, args: string[], limitMs: number) => {
    // The directory has to exist before the start: Node reports a missing `cwd` with the same
    // ENOENT as a missing command. The mode keeps directories made here to their owner.
    await mkdir(cwd, { recursive: true, mode: 0o700 });
    const own = { [STORE_VARIABLE]: shop, ...(token && { [TOKEN_VARIABLE]: token }) };
    // `own` is spread last, so this shop and token win over variables of the same names that
    // `env()` may bring.
    const { code, stdout, stderr } = await run(args, { cwd, env: { ...(await env()), ...own }, timeoutMs: limitMs });
    // The token is masked before any caller sees the output, and so before it can get into an
    // error or an event. The test for a token matters for an empty one too: `replaceAll("",
    // "***")` would put stars between all characters.
    const masked = (text: string): string => (token ? text.replaceAll(token, "***") : text);
    return { code, stdout: masked(stdout), stderr: masked(stderr) };
  };

  /** A run that may have failed, and yet have changed something. */
  const tryAuthed = async (given: string, args: string[]): Promise<ShopifyRun> => {
    const shop = shopDomain(given);
    const ran = await runAt(workspaceOf(shop), shop, await tokenOf?.(shop), args, TRANSFER_TIMEOUT_MS);
    // Looked for in both streams and before the exit code is considered, so a challenge throws
    // `verify_needed` whether the run failed or not.
    const challenge = identityChallengeOf(`${ran.stdout}\n${ran.stderr}`, shop);
    if (!challenge) return ran;
    const { url } = challenge;
    throw new ShopifyThemeError("verify_needed", verifyNeededText(url), url === undefined ? {} : { verify_url: url });
  };
  const runAuthed = async (shop: string, args: string[]): Promise<ShopifyRun> => {
    const ran = await tryAuthed(shop, args);
    // The first two arguments name the command, as in "theme pull"; ids and names that follow stay
    // out of the label.
    if (ran.code !== 0) throw cliFailure(args.slice(0, 2).join(" "), ran, scrub);
    return ran;
  };

  return {
    workspaceOf,
    async status() {
      const install_command = THEME_CLI_INSTALL;
      try {
        const { code, stdout } = await runAt(workdir, PLACEHOLDER_SHOP, undefined, ["version"], STATUS_TIMEOUT_MS);
        if (code !== 0) {
          const reason = "Shopify CLI 在这台机器上跑不起来（`shopify version` 没有正常退出）";
          return { installed: false, reason, install_command };
        }
        // Just the first line counts: "3.1.0\nmore" gives "3.1.0". When it is blank, the tool
        // still counts as installed and `version` is left out.
        const version = stdout.split("\n")[0]?.trim();
        return { installed: true, ...(version && { version }), install_command };
      } catch (error) {
        // A missing tool is an answer here, not an error. Anything else, such as a timeout, goes
        // on to the caller.
        if (!(error instanceof ShopifyThemeError) || error.code !== "cli_missing") throw error;
        const reason =
          "这台机器上还没装 Shopify CLI。主题的拉取、预览与发布都靠它——在终端里跑一次下面这条命令就行（要先有 Node.js）。";
        return { installed: false, reason, install_command };
      }
    },

    async pull({ shop, theme_id, only = [], path }) {
      // Only an absent id means the live theme. An empty one goes to `valueOf` and is refused, so
      // it can't turn into a pull of the live theme by accident.
      const which = theme_id === undefined ? ["--live"] : ["--theme", valueOf(theme_id)];
      // The flag is repeated for each file: ["a.json", "b.json"] becomes `--only a.json --only
      // b.json`. An empty list adds no flag, and nothing is filtered.
      const files = only.flatMap((file) => ["--only", valueOf(file)]);
      const target = path === undefined ? [] : ["--path", valueOf(path)];
      await runAuthed(shop, ["theme", "pull", ...which, ...files, ...target]);
      return { path: path ?? workspaceOf(shop) };
    },

    async duplicate({ shop, theme_id, name }) {
      const named = nameOf(name, "复制出来的主题得有个名字，人在后台要认得出它");
      const args = ["theme", "duplicate", "--theme", valueOf(theme_id), "--name", named, "--force", "--json"];
      const ran = await runAuthed(shop, args);
      const read = readCliJson(ran.stdout, "复制主题", scrub);
      const json = isRecord(read) ? read : {};
      if (json.status === "cancelled") {
        throw new ShopifyThemeError("cancelled", "这次复制被取消了，Shopify 那边没有生成新主题。");
      }
      // The tool can exit with 0 and still report a fatal error in its JSON, so the exit code that
      // `runAuthed` has checked isn't enough. Cancelling is handled first because it has a code of
      // its own.
      if (hasFatalError(json)) throw cliFailure("theme duplicate", ran, scrub);
      // The new theme may lie under `theme` or be the answer itself; both forms are read.
      const row = isRecord(json.theme) ? json.theme : json;
      const copy = toThemeSummary(row);
      if (!copy) throw new ShopifyThemeError("bad_output", "复制主题：CLI 没有回新主题的 id");
      // Emitted only once the copy's id is known, so the event never tells of a copy that can't be
      // named.
      emit("shopify.theme_duplicated", { shop: shopDomain(shop), from: theme_id, theme_id: copy.id });
      return { theme_id: copy.id, theme_name: textOf(row.name) || named };
    },

    async rename({ shop, theme_id, name }) {
      const named = nameOf(name, "主题得有个名字，人在后台要认得出它");
      await runAuthed(shop, ["theme", "rename", "--theme", valueOf(theme_id), "--name", named]);
    },

    async pushUnpublished({ shop, name }) {
      const named = nameOf(name, "未发布主题得有个名字，人在后台要认得出它");
      // `tryAuthed` and not `runAuthed`, which would throw on a nonzero code before the output
      // could be searched for a copy. With `--unpublished`, `--theme` carries the new copy's name.
      const ran = await tryAuthed(shop, ["theme", "push", "--unpublished", "--theme", named, "--json"]);
      // Even a run that failed may have made a copy, which somebody has to know of.
      const json = ran.code === 0 ? readCliJson(ran.stdout, "推未发布主题", scrub) : jsonInAnswer(ran.stdout);
      const { theme, isPartial, issues } = pushedFrom(json, workspaceOf(shop), scrub);
      // The id decides before the exit code does. Without a theme, exit 1 is a plain failure and
      // exit 0 is `bad_output`. With one, only exit 0 and a complete push return it; exit 1 with a
      // theme ends in `partial_push`, which hands the copy over in `pushed`.
      if (!theme && ran.code !== 0) throw cliFailure("theme push", ran, scrub);
      if (!theme) throw new ShopifyThemeError("bad_output", "推未发布主题：CLI 没有回新主题的 id");
      if (!isPartial && ran.code === 0) return theme;
      throw new ShopifyThemeError("partial_push", partialPushText(theme.id, issues), { pushed: theme });
    },

    async check({ shop: given }) {
      const shop = shopDomain(given);
      const root = workspaceOf(shop);
      const ran = await runAt(root, shop, undefined, ["theme", "check", "--output", "json"], timeoutMs);
      // The exit code is passed on in the event and doesn't decide success: what the output holds
      // does.
      emit("shopify.theme_command", { shop, command: "theme check", exit_code: ran.code });
      // Output without any "[" or "{" can't hold a report, so it is treated as a failed run before
      // JSON is read from it.
      if (!/[[{]/.test(ran.stdout)) throw cliFailure("theme check", ran, scrub);
      const json = readCliJson(ran.stdout, "主题检查", scrub);
      if (hasFatalError(json)) throw cliFailure("theme check", ran, scrub);
      return parseCheck(json, root);
    },
  };
}

function shopDomain(shop: string): string {
  try {
    return normalizeShopDomain(shop);
  } catch (error) {
    // Only a refused domain becomes `invalid_input`; an unexpected error keeps its own type.
    if (!(error instanceof ShopifyBrokerError)) throw error;
    throw new ShopifyThemeError("invalid_input", error.message, {}, { cause: error });
  }
}

function nameOf(name: string, refusal: string): string {
  if (name.trim() === "") throw new ShopifyThemeError("invalid_input", refusal);
  // Trimmed before `valueOf` looks at it, so " -x" becomes "-x" and is refused as a flag.
  return valueOf(name.trim());
}

/** The value of a flag. The tool would take one that begins with "-" for the next flag. */
function valueOf(value: string): string {
  if (value.trim() === "") throw new ShopifyThemeError("invalid_input", "没说是哪份主题、哪个文件");
  if (value.startsWith("-")) throw new ShopifyThemeError("invalid_input", `不能以「-」开头：${value}`);
  return value;
}
