export { JsonRpcResponseError, JsonRpcTransportError } from "./errors.ts";
export {
  JsonRpcLineTransport,
  type NotificationHandler,
  type Params,
  type RequestHandler,
} from "./json-rpc-line-transport.ts";
