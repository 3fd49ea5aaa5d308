export { SandboxedFileSystem, SandboxedFileSystem as default } from "./sandboxed-file-system.ts";
