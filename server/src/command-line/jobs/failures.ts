import { installFailureCode, type InstallFailureCode } from "@plenvaro/connect-adapter/runtime";
import { NpmRuntimeError } from "@plenvaro/core/command-line";
import { netCauseOf } from "@plenvaro/model-gateway/net-cause";

export const NETWORK_CODES = [
  ..."ENOTFOUND EAI_AGAIN ECONNRESET ECONNREFUSED ETIMEDOUT EPIPE EHOSTUNREACH ENETUNREACH".split(" "),
  // npm's own: no answer in time, or one that can't be read.
  ..."EIDLETIMEOUT FETCH_ERROR".split(" "),
];

export interface FetchFailure {
  code: InstallFailureCode;
  detail?: string;
}

/** Why npm itself couldn't be had. */
export function npmFetchFailure(error: unknown): FetchFailure {
  const { code: cause } = netCauseOf(error);
  const kind = kindOf(cause);
  const detail = cause === undefined ? {} : { detail: cause };
  const isNpms = error instanceof NpmRuntimeError;
  if (isNpms && error.code === "network") return { code: kind === "failed" ? "network" : kind, ...detail };
  if (isNpms && error.code === "disk") return { code: kind === "failed" ? "permission" : kind, ...detail };
  return { code: "failed", ...detail };
}

/** Why npm couldn't install a package, from what it printed. */
export function npmInstallFailure(lines: readonly string[]): InstallFailureCode {
  const code = lines.map((line) => /npm error code (\w+)/.exec(line)?.[1]).find((found) => found !== undefined);
  return kindOf(code);
}

/** The one line that tells a person most: npm's own reason, before its codes, advice and the path of its log. */
export function reasonIn(lines: readonly string[]): string {
  const reason = lines.find((line) => /^npm error (?!code|errno|syscall)/.test(line));
  return reason ?? lines.at(-1) ?? "";
}

function kindOf(code: string | undefined): InstallFailureCode {
  return code !== undefined && NETWORK_CODES.includes(code) ? "network" : installFailureCode(code);
}
