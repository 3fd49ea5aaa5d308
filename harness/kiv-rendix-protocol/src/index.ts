export { principalOf, type Principal, type RemoteInvocation, runInvocation } from "./invocation.ts";
export { assertJsonValue, visitJsonValue } from "./json-boundary.ts";
export {
  Remote,
  type RemoteInvocationKind,
  type RemoteMark,
  type RemoteOptions,
  RemoteScope,
  type RemoteScopeOptions,
  type ResourceReader,
  type ResourceReaders,
} from "./marker.ts";
export {
  type AnyRemoteError,
  RemoteError,
  type RemoteErrorCode,
  type RemoteErrorDetails,
  remoteErrorOf,
} from "./remote-error.ts";
export { markRemote, type RemoteMethod, type RemoteMethodDescriptor, remoteMethodsOf } from "./remote-methods.ts";
export {
  bindRendixRemote,
  type RendixBinding,
  type RendixBindingOptions,
  RendixRemoteService,
} from "./remote-service.ts";
export { type ByteWriter, ResultValue, type ResultValueSpec } from "./result-value.ts";
