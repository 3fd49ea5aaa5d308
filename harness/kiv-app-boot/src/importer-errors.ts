/*
 * Rewrites the message, stack and require stack of a failed module lookup so that they name the
 * importing module, then throws the same error object again. Errors with other codes pass through
 * unchanged.
 */
import { fileURLToPath, pathToFileURL } from "node:url";

const CODES = new Set(["ERR_MODULE_NOT_FOUND", "ERR_PACKAGE_PATH_NOT_EXPORTED", "MODULE_NOT_FOUND"]);

/** Lets a failed resolution name the module that really asked, in place of the manifest that it was asked for. */
export function throwWithImporter(error: unknown, manifestPath: string, parentUrl: string): never {
  if (!(error instanceof Error) || !("code" in error) || !CODES.has(String(error.code))) throw error;
  const parentPath = fileURLToPath(parentUrl);
  // The URL goes first, because it can contain the plain path and would no longer match once that
  // was replaced.
  const rename = (text: string): string =>
    text.replaceAll(pathToFileURL(manifestPath).href, parentUrl).replaceAll(manifestPath, parentPath);
  replaceErrorMessage(error, rename(error.message));
  if ("requireStack" in error && Array.isArray(error.requireStack)) {
    error.requireStack = error.requireStack.map((path) => (path === manifestPath ? parentPath : path) as unknown);
  }
  throw error;
}

export function replaceErrorMessage(error: Error, message: string): void {
  // Has to run while error.message is still the old text. The replacement is a function so that
  // "$&" and the like in a message stay literal.
  const stack = error.stack?.replace(error.message, () => message);
  error.message = message;
  Object.defineProperty(error, "stack", { value: stack, writable: true, configurable: true });
}
