import { createHash } from "node:crypto";
import { existsSync, readFileSync, realpathSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { delimiter, dirname, join } from "node:path";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { installNpmTgz, NPM_SCRIPT, NpmRuntimeError } from "./npm-archive.ts";
import type { Variables } from "./spawn-spec.ts";

/** What is fetched where no npm is found. */
const NPM_PIN = {
  version: "11.19.1",
  integrity: "sha512-ztsxKxt/kkIaAs+2i0GU6I+DRmUdrNasxTZKJe9TCdSjKxlhah/4r/hl5ygMD6XAg1qZ9c2TNomR4qgOydp10g==",
};
const DEFAULT_REGISTRY = "https://registry.npmjs.org/";
const DOWNLOAD_TIMEOUT_MS = 120_000;
/** Some ten times what npm has. */
const MOST_BYTES = 32 * 1024 * 1024;

export interface NpmTarball {
  file: string;
  version: string;
  integrity: string;
}

export interface FindNpmOptions {
  /** Where a private copy lies, if one is needed. */
  directory: string;
  execPath?: string;
  platform?: NodeJS.Platform;
  /** Names the registry and the proxy for a download. */
  env?: Variables;
  signal?: AbortSignal | undefined;
}

/** One copy after the other: a second one would take the place of the first, which may be running by then. */
let latest: Promise<unknown> = Promise.resolve();

/** npm's command script, to be run by this runtime: one that is there, else a private copy. */
export async function findNpm({
  directory,
  execPath = process.execPath,
  platform = process.platform,
  env = process.env,
  signal,
}: FindNpmOptions): Promise<string> {
  const own = bundledNpmCandidates(execPath, platform).find(existsSync);
  if (own) return own;
  const packaged = bundledNpmTarball(execPath, existsSync);
  const onPath = packaged ? undefined : npmOnPath(env, platform);
  if (onPath) return onPath;

  const { version, integrity } = packaged ?? NPM_PIN;
  const home = join(directory, `npm-${version}`);
  const script = join(home, NPM_SCRIPT);
  const turn = latest.then(async () => {
    if (existsSync(script)) return;
    const bytes = packaged ? await readFile(packaged.file) : await download(version, env, signal);
    if (!matchesIntegrity(bytes, integrity)) throw new NpmRuntimeError("npm 包和它的校验值对不上", "bad_archive");
    await installNpmTgz(bytes, home);
  });
  latest = turn.catch(() => undefined);
  await turn;
  return script;
}

/** Where npm's command script may lie beside the runtime, the likelier place first. */
export function bundledNpmCandidates(execPath: string, platform: NodeJS.Platform): [string, string] {
  const directory = dirname(execPath);
  const script = join("node_modules", "npm", "bin", "npm-cli.js");
  const [onWindows, elsewhere] = [join(directory, script), join(directory, "..", "lib", script)];
  return platform === "win32" ? [onWindows, elsewhere] : [elsewhere, onWindows];
}

/** The archive of npm that was packaged with the runtime. */
export function bundledNpmTarball(execPath: string, exists: (path: string) => boolean): NpmTarball | undefined {
  const beside = dirname(execPath);
  for (const directory of [beside, dirname(beside)]) {
    const record = tarballRecord(join(directory, "npm.json"));
    const file = record && join(directory, record.file);
    if (file && exists(file)) return { ...record, file };
  }
  return undefined;
}

/** Whether the bytes are those that an integrity value of npm's was made for. */
export function matchesIntegrity(bytes: Uint8Array, integrity: string): boolean {
  const [algorithm = "", digest] = integrity.split("-", 2);
  // npm has used SHA-1 too, which can be forged.
  if (!["sha256", "sha384", "sha512"].includes(algorithm)) return false;
  return createHash(algorithm).update(bytes).digest("base64") === digest;
}

/** The record is a file that somebody may have changed by hand: what can't be used counts as absent. */
function tarballRecord(path: string): NpmTarball | undefined {
  try {
    const json: unknown = JSON.parse(readFileSync(path, "utf8"));
    if (!isRecord(json)) return undefined;
    const { version, integrity, file } = json;
    if (typeof version !== "string" || typeof integrity !== "string" || typeof file !== "string") return undefined;
    return file === "" || /[\\/]/.test(file) ? undefined : { version, integrity, file };
  } catch {
    return undefined;
  }
}

/** The npm of another runtime that the person has installed. */
function npmOnPath(env: Variables, platform: NodeJS.Platform): string | undefined {
  const node = platform === "win32" ? "node.exe" : "node";
  const directories = (env.PATH ?? env.Path ?? "").split(delimiter).filter((directory) => directory !== "");
  return directories
    .map((directory) => join(directory, node))
    .filter(existsSync)
    .flatMap((found) => bundledNpmCandidates(realpathSync(found), platform))
    .find(existsSync);
}

async function download(version: string, env: Variables, signal?: AbortSignal): Promise<Uint8Array> {
  const registry = env.npm_config_registry || DEFAULT_REGISTRY;
  const { EnvHttpProxyAgent, fetch } = await import("undici");
  const deadline = AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS);
  try {
    const url = new URL(`npm/-/npm-${version}.tgz`, registry.endsWith("/") ? registry : `${registry}/`);
    const dispatcher = new EnvHttpProxyAgent({
      httpProxy: env.HTTP_PROXY || env.http_proxy || "",
      httpsProxy: env.HTTPS_PROXY || env.https_proxy || "",
      noProxy: env.NO_PROXY || env.no_proxy || "",
      maxResponseSize: MOST_BYTES,
      // The connection ends with its one answer.
      pipelining: 0,
    });
    const response = await fetch(url, { dispatcher, signal: signal ? AbortSignal.any([signal, deadline]) : deadline });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return new Uint8Array(await response.arrayBuffer());
  } catch (cause) {
    throw new NpmRuntimeError("下载不了 npm：检查网络后再试", "network", { cause });
  }
}
