export { SHOPIFY_READS } from "./actions/shopify-reads.ts";
export { ADAPTER_STATE_FORM, fingerprint } from "./adapter/adapter-state.ts";
export type { AdapterEvent, AdapterEventSink } from "./adapter/events.ts";
export { type AdapterOptions, RevevConnectorAdapter } from "./adapter/revev-connector-adapter.ts";
export { loopbackOrigin } from "./client/loopback.ts";
export { type ServiceNamespace, withServiceNamespaces } from "./client/service-namespaces.ts";
export { parseBrandConnectionName, RETIRED_UPSTREAM_SERVICES } from "./ownership/brand-names.ts";
export { type ConnectionClaim, ConnectionOwners, OWNERS_FORM } from "./ownership/connection-owners.ts";
export { openConnectOwners } from "./ownership/migrate-owners.ts";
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
  EgressReport,
  ExecuteOptions,
  OAuthClientInput,
  OAuthSummary,
  ProviderEntry,
  RuntimeTokenKind,
  SideEffect,
} from "./port/connect.ts";
