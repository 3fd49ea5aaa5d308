/*
 * Offers the cloud's paid services: browsing the catalogue, drafting an order, following it,
 * exchanging messages and files, and settling it. Drafting yields a card that has to be approved
 * before anything is ordered; after that, the order's id in the path ties the later calls
 * together. Steps that settle an order are built by one local helper and declared through
 * `forOwners`, the rest through `forPeople`. Each handler works on a port resolved for the actor,
 * and a listing without a chosen status falls back to open orders.
 */
import type { Actor } from "@plenvaro/contracts";
import { type PaidService, SERVICE_ATTACHMENT_LIMITS } from "@plenvaro/contracts/cloud";
import { z } from "zod";
import { queryChoice } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { uploadBodyLimit, uploadedFile } from "../../gateway/uploads.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

/**
 * Passed both to the route declaration and to the reading of the file, so the two apply the same
 * limit. The size in the message is fixed text, while `maxBytes` comes from the contracts package:
 * whoever changes one has to change the other.
 */
const FILE_LIMIT = {
  maxBytes: SERVICE_ATTACHMENT_LIMITS.max_bytes,
  tooLarge: "文件太大了（单个最多 25 MB）。大文件放网盘，在订单里发链接。",
};

/**
 * Trimming comes before the length checks, so " a1 " becomes "a1" and a string of spaces is
 * refused as empty. The limit of 200 counts what is left after trimming.
 */
const Id = z.string().trim().min(1).max(200);
/**
 * `lines` and `answers` may be missing or empty, at most 100 entries each. Quantities are whole
 * numbers from 1 to 100,000. Entries aren't compared with each other, so two lines with the same
 * `item_id` both reach the port.
 */
const DraftBody = z.object({
  service_id: Id,
  lines: z
    .array(z.object({ item_id: Id, quantity: z.int().min(1).max(100_000) }))
    .max(100)
    .optional(),
  answers: z
    .array(z.object({ question_id: Id, answer: z.string().max(20_000) }))
    .max(100)
    .optional(),
  matter_id: Id.optional(),
});
const MessageBody = z.object({ text: z.string().max(20_000) });
const ReasonBody = z.object({ reason: z.string().max(20_000).optional() });
/**
 * `contact` isn't tied to `accept`: it may be left out, or sent along, with either answer.
 */
const ContactBody = z.object({
  request_id: Id,
  accept: z.boolean(),
  contact: z.object({ kind: z.string().max(40), value: z.string().max(500) }).optional(),
});

export interface ServiceCatalogueView {
  linked: boolean;
  services: PaidService[];
  /** Why the list is empty or old. */
  notice?: string;
  /** Logging in to the cloud again would help. */
  reauth?: true;
}

/** As the cloud gives it; these members are always there. */
export interface ServiceOrderView {
  id: string;
  kind: string;
  status: string;
  label_zh: string;
  updated_at: string;
  deliver_by?: string | undefined;
  waiting_for?: string | undefined;
  /**
   * Lets further members from the cloud through untouched. They are typed unknown, so code that
   * relies on one has to check it first or name it above.
   */
  [member: string]: unknown;
}

export interface OrderCard {
  form: "service_menu" | "service_requirements";
  change_id: string;
  approval_item_id: string;
  state: string;
}

/**
 * `kind`, `source` and `movable` each have a single possible value, so entries of this type are
 * fixed on the board as service orders that can't be moved. Supporting another sort of entry means
 * widening these literals.
 */
export interface BoardItem {
  id: string;
  kind: "service_order";
  ref_id: string;
  title: string;
  role_id?: string | undefined;
  assignment_id?: string | undefined;
  matter_id?: string | undefined;
  group: "doing" | "done";
  status: string;
  due_at?: string | undefined;
  progress: string;
  cards: string[];
  card_ids: string[];
  source: "you";
  updated_at: string;
  movable: false;
}

export interface StoredAttachment {
  name: string;
  size: number;
  [member: string]: unknown;
}

export type OrderDraft = z.output<typeof DraftBody>;
/**
 * Each name serves twice: as the last segment of the URL and as the argument to `act`. Adding a
 * name here creates no route by itself; it also needs an `action(...)` line in `serviceRoutes`.
 */
export type OrderAction = "accept" | "cancel" | "revise" | "dispute" | "contact";

/**
 * Only `draftOrderCard` is told the actor. The other methods rely on the port having been resolved
 * for that actor already.
 */
export interface ServicesPort {
  catalog(force?: boolean): Promise<ServiceCatalogueView>;
  draftOrderCard(input: OrderDraft, actor: Actor): Promise<OrderCard>;
  /** The newest first. */
  orders(status: "open" | "all"): ServiceOrderView[];
  order(id: string): Promise<ServiceOrderView & { history: { at: string; text: string }[] }>;
  /**
   * The shape of `input` depends on `action`: an empty object for accept and cancel, an optional
   * reason for revise and dispute, and the contact answer for contact. The type says just object,
   * so an implementation has to branch on `action` before reading it.
   */
  act(id: string, action: OrderAction, input: object): Promise<ServiceOrderView>;
  messages(id: string): Promise<object>;
  postMessage(id: string, text: string): Promise<object>;
  uploadAttachment(
    order_id: string,
    file: { name: string; content_type?: string | undefined; bytes: Uint8Array<ArrayBuffer> },
  ): Promise<StoredAttachment>;
  positionBoardItems(position_id: string): BoardItem[];
}

const path = "/v1/cloud/services";
const order = `${path}/orders/:id`;
const humanOnly = "服务订单要人来处理";

export function serviceRoutes(portOf: (actor: Actor) => Promise<ServicesPort>): Route[] {
  const { forPeople, forOwners } = orgRouteKinds(portOf, "cloud");
  const returns = "ServiceOrder";
  // Builds one settling route. With "cancel" it declares a post to
  // `/v1/cloud/services/orders/:id/cancel`, and the handler ends in `port.act(id, "cancel",
  // input)`. One schema both documents the body and parses it, so the two can't drift apart. The
  // handler renames its `path` argument to `segment`, because `path` is already the base path of
  // the module.
  const action = (name: OrderAction, operationId: string, summary: string, schema: z.ZodType<object>): Route =>
    forOwners(
      { method: "post", path: `${order}/${name}`, operationId, summary, humanOnly, body: schema, returns },
      async ({ port, path: segment, context }) => port.act(segment("id"), name, await body(context, schema)),
    );
  return [
    forPeople(
      {
        method: "get",
        path,
        operationId: "listServices",
        summary: "能下单的服务",
        query: { force: "1：不用缓存" },
        returns: "{ linked, services, notice?, reauth? }",
      },
      ({ port, context }) => port.catalog(queryChoice(context, "force", ["1"]) !== undefined),
    ),
    forPeople(
      {
        method: "post",
        path: `${path}/orders`,
        operationId: "draftServiceOrder",
        summary: "起草一张下单卡；批准之后才下单",
        humanOnly,
        body: DraftBody,
        status: 201,
        returns: "{ form, change_id, approval_item_id, state }",
      },
      async ({ port, actor, context }) => port.draftOrderCard(await body(context, DraftBody), actor),
    ),
    forPeople(
      {
        method: "get",
        path: `${path}/orders`,
        operationId: "listServiceOrders",
        summary: "服务订单，最新的在前",
        query: { status: "open（默认）或 all" },
        returns: "ServiceOrder[]",
      },
      ({ port, context }) => port.orders(queryChoice(context, "status", ["open", "all"]) ?? "open"),
    ),
    forPeople(
      {
        method: "get",
        path: `${path}/board/:position_id`,
        operationId: "listServiceBoard",
        summary: "一个岗位看板上的服务订单",
        returns: "BoardItem[]",
      },
      ({ port, path: segment }) => port.positionBoardItems(segment("position_id")),
    ),
    forPeople(
      { method: "get", path: order, operationId: "getServiceOrder", summary: "一张服务订单现在怎样", returns },
      ({ port, path: segment }) => port.order(segment("id")),
    ),
    forPeople(
      {
        method: "get",
        path: `${order}/messages`,
        operationId: "listServiceMessages",
        summary: "和服务方的消息",
        returns: "{ messages }",
      },
      ({ port, path: segment }) => port.messages(segment("id")),
    ),
    forPeople(
      {
        method: "post",
        path: `${order}/messages`,
        operationId: "postServiceMessage",
        summary: "给服务方发一条消息",
        humanOnly,
        body: MessageBody,
        returns: "Message",
      },
      async ({ port, path: segment, context }) =>
        port.postMessage(segment("id"), (await body(context, MessageBody)).text),
    ),
    forPeople(
      {
        method: "post",
        path: `${order}/attachments`,
        operationId: "uploadServiceAttachment",
        summary: "往订单里传一个文件：multipart，字段 file",
        humanOnly,
        ...uploadBodyLimit(FILE_LIMIT),
        status: 201,
        returns: "{ name, size }",
      },
      async ({ port, path: segment, context }) => {
        const { file } = await uploadedFile(context, FILE_LIMIT);
        // Reads the whole file into memory as one array, since the port takes bytes and not a
        // stream. The size limit is thus also what bounds the memory used by one upload.
        const bytes = new Uint8Array(await file.arrayBuffer());
        // A file without a name carries an empty string, not undefined. `||` replaces that with
        // "file", where `??` would let it through.
        const name = file.name || "file";
        // `file.type` is empty when the type is unknown. Spreading an empty string adds no keys,
        // so `content_type` is then left out altogether, while "image/png" gives `{ content_type:
        // "image/png" }`.
        return port.uploadAttachment(segment("id"), { name, ...(file.type && { content_type: file.type }), bytes });
      },
    ),
    action("accept", "acceptServiceDelivery", "验收交付；托管的积分付给服务方", z.object({})),
    action("cancel", "cancelServiceOrder", "取消还没开工的订单", z.object({})),
    action("revise", "reviseServiceDelivery", "要求返工", ReasonBody),
    action("dispute", "disputeServiceOrder", "申请退款", ReasonBody),
    action("contact", "answerServiceContact", "回应交换联系方式的请求", ContactBody),
  ];
}
