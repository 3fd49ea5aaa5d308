import { isBuiltin } from "node:module";

/** The package that a module request names; nothing for paths, URLs, package imports and the runtime's own modules. */
export function barePackageName(request: string): string | undefined {
  if (request === "" || /^[./\\#]|:/.test(request) || isBuiltin(request)) return undefined;
  const [first = "", second] = request.split("/", 2);
  if (!request.startsWith("@")) return first;
  return second === undefined ? undefined : `${first}/${second}`;
}

/** Of these there must be one copy in a process, whatever a plugin has installed beside itself. */
export function isHarnessPackage(name: string): boolean {
  return name.startsWith("@quorvane-ai/");
}
