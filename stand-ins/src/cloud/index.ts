export { type ServedCloud, serveCloud } from "./serve-cloud.ts";
