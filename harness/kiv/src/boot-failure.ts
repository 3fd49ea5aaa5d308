import { HarnessError } from "@quorvane-ai/kiv-error";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";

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

/** A file or directory that can't be used, as the system says it. */
function isSystemError(error: unknown): error is NodeJS.ErrnoException {
  return error instanceof Error && "syscall" in error;
}
