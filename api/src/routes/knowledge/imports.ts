/*
 * Brings material into the knowledge base and handles what follows from it: uploads, packs,
 * model-read imports, tidying and rechecks. Files and packs pass through the two helpers at the
 * bottom, which turn a request into the input the port expects, while the other bodies go through
 * their schemas. An import is started or retried by one request and followed by others that read
 * its state by id. The byte limits are shared between the route definitions and the helpers that
 * read the file.
 */
import type { Actor } from "@plenvaro/contracts";
import { type PackInput, UPLOAD_MAX_BYTES } from "@plenvaro/knowledge/imports";
import { queryChoice } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import { param } from "../../gateway/request-context.ts";
import type { Route, RouteContext } from "../../gateway/route.ts";
import { uploadBodyLimit, uploadedFile } from "../../gateway/uploads.ts";
import { type ImportsPort, NewImportBody, PackFilesBody, RecheckVerdictBody } from "./imports-port.ts";
import { knowledgeRouteOn, PAGE_QUERY, pageOf } from "./knowledge-route.ts";

const IMPORTS = "/v1/knowledge/imports";
const RECHECKS = "/v1/knowledge/rechecks";

/**
 * 8 * 1024 * 1024 is 8388608 bytes, the figure that the message for an oversized pack shows.
 */
const IMPORT_MAX_BYTES = 8 * 1024 * 1024;
/**
 * Used twice, in the route's definition through uploadBodyLimit and again when uploadInput reads
 * the file. Keep both on this one object, or the two places could disagree about the size they
 * accept or the message they give.
 */
const UPLOAD_LIMIT = { maxBytes: UPLOAD_MAX_BYTES, tooLarge: `这份文件超过大小上限（${UPLOAD_MAX_BYTES} 字节）` };
/**
 * Applies to a pack in either form, since the route carries it whether the body is a zip or JSON.
 */
const PACK_LIMIT = { maxBytes: IMPORT_MAX_BYTES, tooLarge: `知识包超过大小上限（${IMPORT_MAX_BYTES} 字节）` };

export function importRoutes(portOf: (actor: Actor) => Promise<ImportsPort>): Route[] {
  const importRoute = knowledgeRouteOn(portOf);
  // The two upload routes declare no body schema, because their handlers read the request through
  // uploadInput and packInput. The recheck listing falls back to "open" when no status is given,
  // so resolved ones have to be asked for.
  return [
    importRoute(
      {
        method: "post",
        path: "/v1/knowledge/uploads",
        operationId: "uploadKnowledgeFile",
        summary: "往知识库传一份文件：multipart，字段 file。问答表会接着自己导入",
        ...uploadBodyLimit(UPLOAD_LIMIT),
        status: 201,
        returns: "KnowledgeSource & { import_id? }",
      },
      async (port, actor, context) => port.upload(actor, await uploadInput(context)),
    ),
    importRoute(
      {
        method: "post",
        path: "/v1/knowledge/packs",
        operationId: "importKnowledgePack",
        summary: "导入一个知识包：multipart 里的 zip（字段 file），或者 JSON { files: [{ path, content }] }",
        ...uploadBodyLimit(PACK_LIMIT),
        returns: "{ imported, activated, proposed, warnings, manifest }",
      },
      async (port, actor, context) => port.importPack(actor, await packInput(context)),
    ),
    importRoute(
      {
        method: "post",
        path: IMPORTS,
        operationId: "startKnowledgeImport",
        summary: "让模型读网页和传过的文件，把里面的事实学进知识库",
        body: NewImportBody,
        status: 201,
        returns: "{ id, state, … }",
      },
      async (port, actor, context) => port.start(actor, await body(context, NewImportBody)),
    ),
    importRoute(
      {
        method: "get",
        path: IMPORTS,
        operationId: "listKnowledgeImports",
        summary: "导入过的各批，新的在前",
        query: PAGE_QUERY,
        returns: "{ items: [{ id, title, state, summary, learned, … }], next_cursor? }",
      },
      (port, _actor, context) => pageOf(context, (page) => port.list(page)),
    ),
    importRoute(
      {
        method: "get",
        path: `${IMPORTS}/:id`,
        operationId: "getKnowledgeImport",
        summary: "一批导入：做到哪儿了，读了什么，什么读不了",
        returns: "{ id, title, state, summary, activity?, progress?, sources, unreadable, unread, faq?, card_ids }",
      },
      (port, _actor, context) => port.get(param(context, "id")),
    ),
    importRoute(
      {
        method: "post",
        path: `${IMPORTS}/:id/retry`,
        operationId: "retryKnowledgeImport",
        summary: "把一批里没读成的再读一次，算新的一批",
        status: 201,
        returns: "{ id, state, … }",
      },
      (port, actor, context) => port.retry(actor, param(context, "id")),
    ),
    importRoute(
      {
        method: "post",
        path: "/v1/knowledge/tidy",
        operationId: "tidyKnowledge",
        summary: "统一产品名，合并重复的知识，重新查矛盾",
        returns: "{ merged, renamed, cleared, conflicts, found, products, message }",
      },
      (port, actor) => port.tidy(actor),
    ),
    importRoute(
      {
        method: "get",
        path: RECHECKS,
        operationId: "listKnowledgeRechecks",
        summary: "出处变了、要人核对的知识",
        query: { status: "open（默认）/ resolved" },
        returns: "{ items: [KnowledgeRecheck & { statement }] }",
      },
      (port, actor, context) => ({
        items: port.rechecks(actor, queryChoice(context, "status", ["open", "resolved"]) ?? "open"),
      }),
    ),
    importRoute(
      {
        method: "post",
        path: `${RECHECKS}/:id/resolve`,
        operationId: "resolveKnowledgeRecheck",
        summary: "说一条知识没变、变了，还是拿不准",
        body: RecheckVerdictBody,
        returns: "KnowledgeRecheck",
      },
      async (port, actor, context) =>
        port.resolveRecheck(actor, param(context, "id"), await body(context, RecheckVerdictBody)),
    ),
  ];
}

async function uploadInput(context: RouteContext): Promise<{ filename: string; bytes: Uint8Array }> {
  const { file } = await uploadedFile(context, UPLOAD_LIMIT);
  // Reads the whole file into memory, which the size limit keeps bounded. The name is passed on as
  // the client sent it.
  return { filename: file.name, bytes: await file.bytes() };
}

/**
 * Accepts the two forms of a pack and returns whichever variant of PackInput fits: the parsed {
 * files } for JSON, or { zip } with the raw bytes for multipart.
 */
async function packInput(context: RouteContext): Promise<PackInput> {
  // Tested with includes because the header carries more than the type, as in
  // "multipart/form-data; boundary=x", where an equality test would fail.
  const isMultipart = context.req.header("Content-Type")?.toLowerCase().includes("multipart/form-data");
  // A request without a Content-Type gives undefined above, so it is treated as JSON and has to
  // satisfy PackFilesBody.
  if (!isMultipart) return body(context, PackFilesBody);
  // The inner await gets the upload and the outer one its bytes, so the port receives finished
  // data and not a promise.
  return { zip: await (await uploadedFile(context, PACK_LIMIT)).file.bytes() };
}
