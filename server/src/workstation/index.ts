// What other features may import, besides `feature.ts`.
export { hasFailedSource } from "./dashboard/query-context.ts";
