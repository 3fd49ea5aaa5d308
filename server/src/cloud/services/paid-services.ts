/*
 * Serves the paid-service orders of one brand: drafting a card, acting on an order, messages,
 * files, board items and the periodic follow-up. Calls about a single order go through ask, which
 * first requires that the order is stored here, and those that change something at the cloud go
 * through send, which also respects the halt. Answers are written to the local store, from which
 * lists and the board are read without a call. Catalogue and offers work on one state file, and
 * placing shares the order store.
 */
import { ApiError } from "@plenvaro/api";
import type {
  BoardItem,
  OrderAction,
  OrderCard,
  OrderDraft,
  ServiceOrderView,
  ServicesPort,
  StoredAttachment,
} from "@plenvaro/api/routes/cloud/services";
import type { Actor } from "@plenvaro/contracts";
import { SERVICE_ATTACHMENT_LIMITS } from "@plenvaro/contracts/cloud";
import { cutText } from "@plenvaro/contracts/text";
import type { Store } from "@plenvaro/core";
import { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import type { CloudInit, CloudPort } from "../cloud-port.ts";
import { PAID_SERVICES_FILE } from "../files.ts";
import { createCatalogue, type ServiceCatalogue } from "./catalogue.ts";
import { SERVICE_ACTOR, SERVICE_ORDER_CLOUD_PATHS, serviceAnswer } from "./cloud-orders.ts";
import { adoptOrders, followOrders } from "./following.ts";
import { createOffers, type ServiceOffers } from "./offers.ts";
import { openPaymentsOf, stageOrder } from "./order-cards.ts";
import { isOverOrder, type LocalOrder, OrderStore, OrderView } from "./order-store.ts";
import { ServicePlacing } from "./placing.ts";
import { SERVICES_STATE_FORM } from "./state.ts";

const UPLOAD_TIMEOUT_MS = 120_000;
const NAME_IN_HISTORY = 60;
const HALTED = "急停开着，对外发送都停了；松开急停后再来。";

const STATUS_WORDS: ReadonlyMap<string, string> = new Map([
  ["submitted", "等报价"],
  ["quoted", "报价了，等你决定"],
  ["paid", "付过了，等接单"],
  ["in_progress", "在做"],
  ["waiting_user", "在等你回话"],
  ["delivered", "交付了，等你验收"],
  ["disputed", "在处理退款"],
  ["completed", "完成了"],
  ["expired", "过期了，没用掉的积分退回来了"],
  ["refunded", "退款了"],
  ["cancelled", "取消了"],
]);

const ACTION_WORDS: Readonly<Record<OrderAction, string>> = {
  accept: "验收",
  cancel: "取消订单",
  revise: "要求返工",
  dispute: "申请退款",
  contact: "回应联系方式",
};

/**
 * Loose, so fields that the cloud adds are passed on to the caller instead of being stripped.
 */
const Attachment: z.ZodType<StoredAttachment> = z.looseObject({ name: z.string(), size: z.number() });
const Anything = z.looseObject({});

export interface PaidServicesOptions {
  brand: Brand;
  cloud: CloudPort;
  store: Store;
  /** At which position of the brand somebody acts. */
  positionOf: (actor: Actor) => string | undefined;
  /** Fails for a matter that they may not see. */
  requireVisible: (actor: Actor, matter_id: string) => unknown;
}

/** Work done by people, bought with the account's credits. What happens to an order is decided at the cloud. */
export class PaidServices implements ServicesPort {
  readonly offers: ServiceOffers;
  readonly catalogue: ServiceCatalogue;
  readonly placing: ServicePlacing;
  private readonly options: PaidServicesOptions;
  private readonly local: OrderStore;

  constructor(options: PaidServicesOptions) {
    const { brand, cloud, store } = options;
    // One handle for both the catalogue and the offers, as each rewrites the whole state and has
    // to see what the other wrote.
    const file = brand.openJsonFile(PAID_SERVICES_FILE, SERVICES_STATE_FORM);
    this.options = options;
    this.local = new OrderStore(store);
    this.catalogue = createCatalogue(brand, cloud, file);
    this.offers = createOffers(brand, this.catalogue, file);
    this.placing = new ServicePlacing({ brand, cloud, orders: this.local });
  }

  catalog(force = false) {
    return this.catalogue.view(force);
  }

  async draftOrderCard(input: OrderDraft & { run_id?: string }, actor: Actor): Promise<OrderCard> {
    const { brand, positionOf, requireVisible } = this.options;
    // Comes before the lookup, so a matter that the actor may not see stops the draft before the
    // cloud is asked.
    if (input.matter_id !== undefined) requireVisible(actor, input.matter_id);
    // find forces a fetch, so the card is drafted from a newly asked catalogue and not from a copy
    // up to six hours old.
    const service = await this.catalogue.find(input.service_id);
    if (!service?.available) throw new ApiError("not_found", "服务目录里没有这一项，或者现在不接单。");
    return stageOrder(brand, service, input, { ...actor, position_id: positionOf(actor) });
  }

  orders(status: "open" | "all"): ServiceOrderView[] {
    // Reads the local store only, so the views are as fresh as the last follow-up or single read.
    return this.local.list(status).map(({ view }) => view);
  }

  /** As the cloud has it now, or as it was last seen. */
  async order(id: string) {
    // Any failure to refresh falls back to the stored order. An unknown id fails in both steps, so
    // the caller still gets not_found.
    const { view, history } = await this.refreshed(id).catch(() => this.requireOrder(id));
    return { ...view, history };
  }

  async act(id: string, action: OrderAction, input: object): Promise<ServiceOrderView> {
    const words = ACTION_WORDS[action];
    // Throws when halted or refused, so neither the view nor the history changes for an action
    // that didn't go through.
    const view = await this.send(id, `/${action}`, words, OrderView, { body: input });
    this.local.putView(view);
    // log reads the order again and adds to it, so it keeps the view stored just before.
    this.local.log(id, this.options.brand.clock.now(), `你${words}了`);
    return view;
  }

  messages(id: string): Promise<object> {
    return this.ask(id, "/messages", "取消息", Anything);
  }

  async postMessage(id: string, text: string): Promise<object> {
    const message = await this.send(id, "/messages", "发消息", Anything, { body: { text } });
    // The message is already sent. Failing here would invite the person to send it a second time.
    await this.refreshed(id).catch(() => undefined);
    return message;
  }

  async uploadAttachment(
    order_id: string,
    { name, content_type, bytes }: { name: string; content_type?: string | undefined; bytes: Uint8Array<ArrayBuffer> },
  ): Promise<StoredAttachment> {
    if (bytes.byteLength === 0) throw new ApiError("invalid_input", "这是个空文件。");
    // A file of exactly the limit passes. Both size checks come before the halt and the order are
    // looked at, and before anything is sent.
    if (bytes.byteLength > SERVICE_ATTACHMENT_LIMITS.max_bytes) {
      const limit = String(SERVICE_ATTACHMENT_LIMITS.max_bytes / 1024 / 1024);
      throw new ApiError("invalid_input", `文件太大了（单个最多 ${limit} MB）。大文件放网盘，在订单里发链接。`);
    }
    const { clock, events } = this.options.brand;
    // encodeURIComponent throws on a lone surrogate, which a file name can contain; toWellFormed
    // replaces it first.
    const path = `/attachments?name=${encodeURIComponent(name.toWellFormed())}`;
    const file = new Blob([bytes], content_type === undefined ? {} : { type: content_type });
    const init = { bytes: file, timeout_ms: UPLOAD_TIMEOUT_MS };
    const attachment = await this.send(order_id, path, "传文件", Attachment, init);
    // The name is the one in the cloud's answer, cut for the history alone; the returned
    // attachment keeps it whole.
    this.local.log(order_id, clock.now(), `你传了文件「${cutText(attachment.name, NAME_IN_HISTORY)}」`);
    const payload = { order_id, size: attachment.size };
    events.append({ type: "plenvaro_service.attachment_uploaded", actor: SERVICE_ACTOR, payload });
    // The file has arrived, whether or not the order can be read now.
    await this.refreshed(order_id).catch(() => undefined);
    return attachment;
  }

  positionBoardItems(position_id: string): BoardItem[] {
    return this.local.ofPosition(position_id).map((order) => {
      const { id, view, role_id, assignment_id, matter_id } = order;
      const isOver = isOverOrder(view);
      // An order that is over shows no cards, even if a payment card for it is still open until
      // the next follow-up withdraws it.
      const cards = isOver ? [] : openPaymentsOf(this.options.brand, id).map(({ card_id }) => card_id);
      return {
        id: `service_order:${id}`,
        kind: "service_order",
        ref_id: id,
        title: view.label_zh,
        role_id,
        assignment_id,
        matter_id,
        group: isOver ? "done" : "doing",
        status: view.status,
        due_at: view.deliver_by,
        progress: view.waiting_for ? `在等你：${view.waiting_for}` : (STATUS_WORDS.get(view.status) ?? view.status),
        cards,
        card_ids: cards,
        source: "you",
        updated_at: view.updated_at,
        movable: false,
      };
    });
  }

  /** Brings the open orders up to date, and has a person decide what is to be paid. Gives how much has changed. */
  async follow(): Promise<number> {
    const { brand, cloud } = this.options;
    // Runs before followOrders reads its list, so an open order stored in this step is followed in
    // the same pass. The two counts are added up.
    const settled = await this.placing.settleUnknown();
    return settled + (await followOrders({ brand, cloud, orders: this.local, refresh: (id) => this.refreshed(id) }));
  }

  adopt(): Promise<void> {
    return adoptOrders({ cloud: this.options.cloud, orders: this.local });
  }

  private requireOrder(id: string): LocalOrder {
    const order = this.local.get(id);
    if (!order) throw new ApiError("not_found", "没有这张服务订单");
    return order;
  }

  private async refreshed(id: string): Promise<LocalOrder> {
    // putView compares updated_at, so if a newer view has been stored while this answer was on its
    // way, the newer one is kept and returned.
    return this.local.putView(await this.ask(id, "", "查订单", OrderView));
  }

  /** What reaches the provider, or pays them. */
  private async send<Value>(...request: Parameters<typeof this.ask<Value>>): Promise<Value> {
    // Checked at each send and ahead of the request. Plain reads call ask directly, so orders and
    // messages can still be read during a halt.
    if (this.options.brand.halt.isHalted("outbound")) throw new ApiError("halted", HALTED);
    return this.ask(...request);
  }

  /** Asks only about orders of this brand. */
  private async ask<Value>(
    id: string,
    path: string,
    action: string,
    schema: z.ZodType<Value>,
    init: CloudInit = {},
  ): Promise<Value> {
    // An id that isn't stored here fails with not_found before any request, so the account's
    // orders from elsewhere can't be reached through this brand.
    this.requireOrder(id);
    return serviceAnswer(
      await this.options.cloud.call(SERVICE_ORDER_CLOUD_PATHS.order(id) + path, init),
      action,
      schema,
    );
  }
}
