/*
 * Reads the files of a content item that is no skill and turns them into a typed payload. The JSON
 * file is found first, then checked by the rules that the prefix of the item's id selects.
 * `requirePayload` throws on the first problem, and `payloadOf` wraps it for callers that treat
 * unusable content as absent.
 */
import type { ContentRow } from "@plenvaro/api/routes/content/port";
import { contentTableProblem } from "@plenvaro/contracts/content";
import { recordOf } from "@plenvaro/contracts/lenient";
import { MAX_STATEMENT_CHARS } from "@plenvaro/knowledge";
import {
  BUNDLED_ROLES,
  loadBundledPositions,
  type PositionContent,
  type PositionTemplate,
  type RoleContent,
} from "@plenvaro/roles";
import { applyPositionContent, applyRoleContent, checkContentFile } from "@plenvaro/roles/documents";
import { type ContentItem, ContentPackError, type ContentStore } from "@plenvaro/skills/content";
import { messageOf } from "@quorvane-ai/kiv-error";
import { z } from "zod";
import { nameOfItem } from "../packs.ts";

/** What an item other than a skill holds, checked. */
export type Payload =
  | { kind: "role_content"; content: RoleContent }
  | { kind: "position_content"; content: PositionContent }
  | { kind: "rules"; rows: ContentRow[] }
  | { kind: "knowledge"; entries: KnowledgeEntry[] };

/**
 * Just these two fields, so that an applied version, which `Effects` pairs with its id, can be
 * read like a published item.
 */
type Readable = Pick<ContentItem, "id" | "files">;

/**
 * Trimming comes before the length checks: a title of three spaces is refused as empty, and blanks
 * around a statement do not count towards its limit.
 */
const Entry = z.object({
  title: z.string().trim().min(1),
  statement: z.string().trim().min(1).max(MAX_STATEMENT_CHARS),
});
export type KnowledgeEntry = z.infer<typeof Entry>;

export function shippedPosition(position_id: string): PositionTemplate | undefined {
  return loadBundledPositions().find(({ id }) => id === position_id);
}

export function requirePayload(store: ContentStore, item: Readable): Payload {
  // Stands outside the `try`, so that its errors keep their own code, such as `missing_file`.
  // Whatever `checked` throws becomes `bad_manifest` with the item's id in front.
  const json = jsonFileOf(store, item);
  try {
    return checked(item.id, json);
  } catch (error) {
    throw new ContentPackError("bad_manifest", `${item.id}：${messageOf(error)}`);
  }
}

export function payloadOf(store: ContentStore, item: Readable): Payload | undefined {
  try {
    return requirePayload(store, item);
  } catch {
    // It is not offered, and where it was applied the shipped content shows through until a repair.
    return undefined;
  }
}

function jsonFileOf(store: ContentStore, item: Readable): unknown {
  const files = store.itemFiles(item);
  if (!files) throw new ContentPackError("missing_file", item.id);
  const candidates = [...files].filter(([path]) => path.endsWith(".json"));
  // `content.json` wins over other files. Without it a single `.json` file is taken whatever its
  // name, but with `a.json` and `b.json` the choice would be arbitrary, so the item is refused.
  const bytes = files.get("content.json") ?? (candidates.length === 1 ? candidates[0]?.[1] : undefined);
  if (!bytes) throw new ContentPackError("bad_manifest", `${item.id} 里没有内容文件`);
  try {
    return JSON.parse(bytes.toString());
  } catch {
    throw new ContentPackError("bad_manifest", `${item.id} 的内容文件不是 JSON`);
  }
}

/** Content that its role or position would refuse is refused here, before anything is applied. */
function checked(item_id: string, json: unknown): Payload {
  const id = nameOfItem(item_id);
  if (item_id.startsWith("role_content:")) {
    const [role, content] = [BUNDLED_ROLES.get(id), checkContentFile(json, { kind: "role", id }, item_id)];
    if (!role) throw new Error("这个版本没有这条职责");
    // The result is dropped. The call is made for its refusal, which must come now and not when
    // the role is registered.
    applyRoleContent(role, content);
    return { kind: "role_content", content: content as RoleContent };
  }
  if (item_id.startsWith("position_content:")) {
    const [position, content] = [shippedPosition(id), checkContentFile(json, { kind: "position", id }, item_id)];
    if (!position) throw new Error("这个版本没有这个岗位");
    applyPositionContent(position, content);
    return { kind: "position_content", content: content as PositionContent };
  }
  // Knowledge and tables have no content-file check like the two kinds above, so their fields are
  // picked from the raw record and tested one by one.
  const { table, rows, entries } = recordOf(json);
  if (item_id.startsWith("knowledge:")) return { kind: "knowledge", entries: z.array(Entry).parse(entries) };
  // An id without any of the three prefixes above is read as a table. The file must name the same
  // table as the item, or rows for one table could be applied under another's name.
  const problem = table === id ? contentTableProblem(rows) : "table 和条目的名字对不上";
  if (problem !== undefined) throw new Error(problem);
  return { kind: "rules", rows: rows as ContentRow[] };
}
