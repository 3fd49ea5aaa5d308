export type { AppReady } from "./app-services.ts";
export { formatActivationError, inactiveDiagnostic } from "./activation-errors.ts";
export { barePackageName } from "./package-name.ts";
export { BIN_NAME, BootError } from "./boot-error.ts";
export { type BundleLayer, bundlePatchFiles, resolveBundleDir, type SkippedBundle } from "./bundle.ts";
export { assertBundlePlatform, type HostFacts, UnsupportedBundlePlatformError } from "./bundle-platform.ts";
export { dependencyClosure } from "./dependency-closure.ts";
export { ENVIRONMENT_HELP } from "./environment-help.ts";
export { type PackageRecord, readPackage } from "./installed-packages.ts";
export { loadLayeredEnv, readEnvLayer } from "./launch-layers.ts";
export {
  anchorInsertedPluginNames,
  editPatchFile,
  loadOptionalPatches,
  loadOverlayPatches,
  parsePatchList,
} from "./patch-file.ts";
export {
  type CompatibilityIssue,
  evaluatePluginCompatibility,
  pluginCompatibilityWarning,
  unmetRequirements,
} from "./plugin-compatibility.ts";
export type { LocalizedText } from "./plugin-locales.ts";
export { assertPackageOwned, manifestOf, type PackageManifest, resolvePluginResource } from "./plugin-manifest.ts";
export { type PluginMeta, readPluginMeta } from "./plugin-meta.ts";
export { PluginPackages, ResolutionRestartRequired } from "./plugin-packages.ts";
export { DEFAULT_PROFILE_BUNDLES, PROFILE_TEMPLATES, type ProfileTemplate } from "./profile-catalogue.ts";
export { prepareProfileEntries } from "./profile-entries.ts";
export {
  INSTALLED_PACKAGES_DIR,
  INSTALLER_WORKSPACE_FILENAME,
  PATCH_FILENAME,
  PROFILE_COMPATIBILITY_FILENAME,
  PROFILE_ROOT_CONFIG,
  PROFILE_ROOT_FILENAME,
  profileDirectory,
} from "./profile-files.ts";
export {
  bundlesOf,
  dropRetiredBundles,
  editProfileManifest,
  normalizeShippedProfile,
  type ProfileManifest,
  readProfileManifest,
  withBundles,
} from "./profile-manifest.ts";
export {
  bundleLayers,
  dumpLayers,
  groupedDump,
  type PatchContext,
  profileLayers,
  readProfilePatches,
  rowIds,
  TELEMETRY_DISABLED_VARIABLE,
} from "./profile-patches.ts";
export {
  type ProfileLocation,
  type ProfilePlugin,
  type ProfilePlugins,
  readProfilePlugins,
} from "./profile-plugins.ts";
export { initProfile, removeLinkProjections, sanitizeProfile } from "./profile-setup.ts";
export {
  createProfile,
  loadProfile,
  loadProfileDirectory,
  type Profile,
  type ProfileContext,
  type ProfileOptions,
} from "./profile.ts";
export { PROFILE_WORKER_ARGUMENTS, publishResolution } from "./resolution-hooks.ts";
export { type RequireCall, ResolutionRouter } from "./resolution-router.ts";
export type { Route, RouteState } from "./scoped-route.ts";
export { hostResolvedInclude, mountRootInclude, ROOT_INCLUDE_ID } from "./root-include.ts";
export {
  collectProfileScopePackages,
  createRuntimeResolution,
  type LinkedRoot,
  linkedProfileRoots,
  type PackageTable,
  ProfileRuntimeResolution,
  type ResolutionEntry,
  type ResolutionSource,
} from "./runtime-resolution.ts";
export { auditStartupEntries } from "./startup-audit.ts";
export {
  captureStartupComposition,
  type PluginState,
  pluginState,
  type StartupComposition,
} from "./startup-composition.ts";
export { type StartupEntry, startupDiagnostic, StartupError } from "./startup-error.ts";
export {
  readProfileVersionExemptions,
  setProfileVersionExemption,
  validatePluginVersionExemption,
  type VersionExemptions,
} from "./version-exemptions.ts";
export { getKivRuntimeVersion } from "./versions.ts";
