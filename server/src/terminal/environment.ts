import { delimiter } from "node:path";
import type { Environment } from "../assembly/server.ts";
import { pickProxyEnv } from "../proxy/index.ts";

const PASSTHROUGH_ENV = [
  ..."PATH HOME USER LOGNAME LANG LC_ALL LC_CTYPE TZ".split(" "),
  // Programs on Windows don't start without these.
  ..."SystemRoot windir ComSpec PATHEXT USERPROFILE APPDATA LOCALAPPDATA".split(" "),
];

/** All that a command sees of the host's environment. */
export function buildCleanSubprocessEnv(binDir: string, hostEnv: Environment): Record<string, string> {
  const env = pickProxyEnv(hostEnv);
  for (const name of PASSTHROUGH_ENV) {
    const value = hostEnv[name];
    if (value !== undefined) env[name] = value;
  }
  return { ...env, PATH: env.PATH ? binDir + delimiter + env.PATH : binDir, TERM: "dumb", NO_COLOR: "1" };
}

/** A script that starts a tool with variables of its own, and with `prefix` in front of the caller's arguments. */
export function buildWrapperLines(
  isWindows: boolean,
  pairs: readonly (readonly [name: string, value: string])[],
  executable: string,
  prefix: readonly string[] = [],
): string {
  const words = [executable, ...prefix];
  if (isWindows) {
    const variables = pairs.map(([name, value]) => `set "${name}=${cmdEscape(value)}"`).join("\r\n");
    const call = words.map((word) => `"${cmdEscape(word)}"`).join(" ");
    return ["@echo off", "setlocal", variables, `${call} %*`, ""].join("\r\n");
  }
  const variables = pairs.map(([name, value]) => `export ${name}=${posixQuote(value)}`).join("\n");
  return ["#!/bin/sh", variables, `exec ${words.map(posixQuote).join(" ")} "$@"`, ""].join("\n");
}

function posixQuote(text: string): string {
  return `'${text.replaceAll("'", String.raw`'\''`)}'`;
}

/** For a place between double quotes in a batch file, where a line break can't be written at all. */
function cmdEscape(text: string): string {
  return text.replace(/[%"]/g, "$&$&").replace(/[\r\n]+/g, " ");
}
