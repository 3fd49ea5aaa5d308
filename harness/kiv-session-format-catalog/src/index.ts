export { sessionFormatCatalog } from "./catalog.ts";
