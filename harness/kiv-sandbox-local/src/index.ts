export type { ConfineOptions, Confinement, SandboxProvider } from "./confinement.ts";
export { LocalSandboxProvider, LocalSandboxProvider as default, type SandboxOverrides } from "./provider.ts";
export type { Enforcement, ProbeResult, Rung, Verdict } from "./rung.ts";
export type { AclGrant, WindowsAcl } from "./windows-acl.ts";
