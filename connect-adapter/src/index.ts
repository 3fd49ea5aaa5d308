export { ConnectAdapterError, isConnectAdapterError, type ConnectErrorCode } from "./port/connect-error.ts";
export type {
  ActionMeta,
  BeginConnect,
  Connect,
  ConnectDetail,
  ConnectForm,
  Connection,
  ConnectRequest,
  ConnectStatus,
  ExecuteOptions,
  OAuthClientInput,
  OAuthSummary,
  ProviderEntry,
  RuntimeTokenKind,
  SideEffect,
} from "./port/connect.ts";
