import { BootError } from "@quorvane-ai/kiv-app-boot";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import type { ProfileMode } from "./boot-mode.ts";

/** What to tell about an error that kept the program from starting. Nothing for a fault of the program, which needs its trace. */
export function bootFailureText(error: unknown): string | undefined {
  if (error instanceof HarnessError) return error.message.replace(/^kiv: /, "");
  if (!isSystemError(error)) return undefined;
  const { syscall, path, message } = error;
  if (syscall === "uv_cwd") return "the working directory is gone: change to another one";
  if (syscall === "uv_os_homedir")
    return "this user has no home directory: set KIV_HOME to a directory for kiv's files";
  const home = resolveKivHome();
  const isAboutHome = path !== undefined && (path.startsWith(home) || home.startsWith(path));
  return isAboutHome
    ? `${message}; kiv keeps its files there: give it access, or set KIV_HOME to another place`
    : message;
}

/** The first argument names the profile, but a newcomer puts the prompt there. */
export function withPromptHint(error: unknown, { profile, args, fromDefaultProfile }: ProfileMode): unknown {
  if (!(error instanceof BootError) || profile === undefined || fromDefaultProfile !== undefined) return error;
  const isNoName = error.code === "INVALID_PROFILE" && /[^\w.-]/.test(profile);
  if (error.code !== "PROFILE_NOT_FOUND" && !isNoName) return error;
  const prompt = JSON.stringify([profile, ...args].join(" "));
  return new HarnessError(`${error.message}. If that was a prompt, run: kiv headless ${prompt}`, error.code, {
    cause: error,
  });
}

/** A file or directory that can't be used, as the system says it. */
function isSystemError(error: unknown): error is NodeJS.ErrnoException {
  return error instanceof Error && "syscall" in error;
}
