export { localDisplayPath } from "./display-path.ts";
export { LocalFileSystem, LocalFileSystem as default } from "./local-file-system.ts";
