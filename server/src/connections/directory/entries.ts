import { CONNECTION_CATALOGUE } from "../catalogue/services.ts";
import { kindsOfService } from "../catalogue/kinds.ts";

/** A kind of connection, as the directory shows it. */
export interface DirectoryEntry {
  kind: string;
  /** Its rows are the MCP servers that the brand added by hand. */
  mode?: "mcp_server";
  name: { zh: string; en: string };
}

export const DIRECTORY_ENTRIES: readonly DirectoryEntry[] = [
  { kind: "shop", name: { zh: "店铺后台", en: "Online shop" } },
  { kind: "email", name: { zh: "邮箱", en: "Mailbox" } },
  { kind: "analytics", name: { zh: "网站分析", en: "Web analytics" } },
  { kind: "search_console", name: { zh: "搜索后台", en: "Search console" } },
  { kind: "ads_meta", name: { zh: "Meta 广告", en: "Meta ads" } },
  { kind: "meeting_notes", name: { zh: "会议记录", en: "Meeting notes" } },
  { kind: "mcp_server", mode: "mcp_server", name: { zh: "自己加的 MCP 服务器", en: "Own MCP servers" } },
];

/** The service to connect for an entry. */
export function connectServiceOf({ kind }: DirectoryEntry): string | undefined {
  return CONNECTION_CATALOGUE.find(
    ({ service, planned }) => planned === undefined && kindsOfService(service).includes(kind),
  )?.service;
}
