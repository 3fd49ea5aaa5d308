import { statSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { blobPlaceOf } from "@plenvaro/blob/place";
import { readTextFile } from "@plenvaro/core";
import { parseHaltEnv } from "@plenvaro/kernel";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { Feature } from "../assembly/feature.ts";
import { HALT_FILE } from "../assembly/own-files.ts";
import type { Environment, LoginMode } from "../assembly/server.ts";
import { parseSecretsKey } from "../secrets/secrets-key.ts";
import { BUILT_IN_PAGE } from "../static/mount-static.ts";
import { bindHost, loginModeOf } from "./login-mode.ts";
import { StartError } from "./start-error.ts";

export interface Settings {
  host: string;
  /** 0 takes a free one. */
  port: number;
  loginMode: LoginMode;
  dataDir: string;
  haltFile: string;
  staticDir: string;
  sessionKey: string | undefined;
  secretsKey: string | undefined;
}

const DEFAULT_PORT = 7777;
const HIGHEST_PORT = 65_535;

/** Checks every setting and writes nothing, so that a start which is refused leaves no trace. */
export function readSettings(env: Environment, features: readonly Feature[]): Settings {
  const host = bindHost(env);
  const dataDir = pathIn(env.PLENVARO_DATA_DIR) ?? join(homedir(), ".plenvaro", "data");
  const settings = {
    host,
    port: portOf(env),
    loginMode: loginModeOf(env, host),
    dataDir,
    haltFile: haltFileOf(env) ?? join(dataDir, HALT_FILE),
    staticDir: staticDirOf(env) ?? BUILT_IN_PAGE,
    sessionKey: given(env.PLENVARO_SESSION_KEY),
    secretsKey: given(env.PLENVARO_SECRETS_KEY),
  };
  checkServerUrl(env);
  checkWhatOthersRead(env, settings);
  for (const feature of features) {
    const problem = feature.problemWithSettings?.(env);
    if (problem !== undefined) throw badSetting(problem);
  }
  return settings;
}

export function stopsOnStdinEnd(env: Environment): boolean {
  return env.PLENVARO_STOP_ON_STDIN_END?.trim() === "1";
}

function portOf(env: Environment): number {
  const text = env.PLENVARO_PORT?.trim();
  if (!text) return DEFAULT_PORT;
  if (/^\d+$/.test(text) && Number(text) <= HIGHEST_PORT) return Number(text);
  throw badSetting(`PLENVARO_PORT 必须是 0 到 ${HIGHEST_PORT} 的整数（拿到的是 ${text}）。`);
}

/** A brake whose position can't be read must not pass for one that is off. */
function haltFileOf(env: Environment): string | undefined {
  const file = pathIn(env.PLENVARO_HALT_FILE);
  try {
    if (file) readTextFile(file);
    return file;
  } catch (error) {
    throw badSetting(`PLENVARO_HALT_FILE 指的文件 ${file} 读不了（${(error as Error).message}）。`);
  }
}

function staticDirOf(env: Environment): string | undefined {
  const directory = pathIn(env.PLENVARO_STATIC_DIR);
  if (!directory || isDirectory(directory)) return directory;
  throw badSetting(`PLENVARO_STATIC_DIR 必须是已有的目录（拿到的是 ${directory}）。`);
}

function checkServerUrl(env: Environment): void {
  const text = given(env.PLENVARO_SERVER_URL);
  if (text === undefined || /^https?:$/.test(URL.parse(text)?.protocol ?? "")) return;
  // The value isn't repeated: somebody may have put a password in it.
  throw badSetting("PLENVARO_SERVER_URL 必须是以 http:// 或 https:// 开头的完整地址。");
}

/** These are read where they are used, which would be too late. */
function checkWhatOthersRead(env: Environment, { dataDir, secretsKey }: Settings): void {
  try {
    parseSecretsKey(secretsKey);
    parseHaltEnv(env);
    blobPlaceOf({ ...env, PLENVARO_DATA_DIR: dataDir });
  } catch (error) {
    throw error instanceof HarnessError ? badSetting(error.message) : error;
  }
}

/** A blank variable counts as unset. */
function given(value: string | undefined): string | undefined {
  return value?.trim() ? value : undefined;
}

function pathIn(value: string | undefined): string | undefined {
  const path = given(value);
  return path && resolve(path);
}

function isDirectory(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    // What can't be looked at is of no use as a directory either.
    return false;
  }
}

function badSetting(message: string): StartError {
  return new StartError("bad_setting", message);
}
