export { McpResources, McpResources as default, type ResourceAccess, type ResourceRequest } from "./resources.ts";
