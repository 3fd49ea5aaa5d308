export type {
  Action,
  ActionFailure,
  ActionSuccess,
  AuthType,
  ConnectInput,
  ConnectionView,
  ConnectRequestView,
  EgressReport,
  ErrorCode,
  FormField,
  FormInput,
  MintedToken,
  OAuthConfigInput,
  OAuthConfigView,
  Provider,
  TokenScope,
} from "./protocol.ts";
export { ERROR_STATUS, RUNTIME_TOKEN_PREFIX } from "./protocol.ts";
export { createRuntime, type Runtime, type RuntimeOptions } from "./runtime.ts";
export { type Environment, SettingsError } from "./settings.ts";
