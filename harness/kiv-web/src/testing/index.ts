export { LocalSite, type Page, type Visit } from "./local-site.ts";
export { type Hit, messagesSearchAnswer, strictService } from "./search-service.ts";
