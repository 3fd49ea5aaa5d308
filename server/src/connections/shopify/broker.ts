import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { JsonFile } from "@plenvaro/core";
import { ConcurrencyLimiter } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import type { ConnectionsState, ShopRecord } from "../connections-file.ts";
import type { AccessToken, DevApp } from "./access-token.ts";
import { normalizeShopDomain, ShopifyBrokerError } from "./shop-domain.ts";

export interface ShopToken {
  shop: string;
  alias: string;
  accessToken: string;
}

export interface BrokerOptions {
  brand: Pick<Brand, "secrets" | "clock">;
  file: JsonFile<ConnectionsState>;
  requestToken(app: DevApp): Promise<AccessToken>;
  /** Hands the token to the connector runtime, as a connection. */
  pushToken(token: ShopToken): Promise<{ connection_id: string }>;
}

/** Before a token runs out. */
const RENEWAL_LEAD_MS = 15 * MINUTE_MS;

/** Connects shops through their own apps, and keeps their access tokens fresh. */
export class ShopifyBroker {
  private readonly options: BrokerOptions;
  private readonly leaving = new Set<string>();
  /** One change after the other: no two shops choose the same alias, and no renewal undoes what came after it began. */
  private readonly turns = new ConcurrencyLimiter(1);

  constructor(options: BrokerOptions) {
    this.options = options;
  }

  list(): readonly ShopRecord[] {
    return this.options.file.read().shops.filter(({ connection_id }) => !this.leaving.has(connection_id));
  }

  /** From now on nothing takes the shop for a lost one, or renews it. */
  async whileLeaving<Result>(connection_id: string, disconnect: () => Promise<Result>): Promise<Result> {
    this.leaving.add(connection_id);
    try {
      return await this.turns.run(disconnect);
    } finally {
      this.leaving.delete(connection_id);
    }
  }

  /** Nothing is stored unless Shopify takes the credentials. */
  async connect(fields: Readonly<Record<string, string>>, aliasFor: (shop: string) => string): Promise<string> {
    const { client_id = "", client_secret = "", shop_domain = "" } = fields;
    const shop = normalizeShopDomain(shop_domain);
    const app = { shop, client_id: client_id.trim(), client_secret: client_secret.trim() };
    return this.turns.run(async () => this.open(app, aliasFor(shop)));
  }

  /** Under which the shop is connected already. */
  aliasOf(shop: string): string | undefined {
    return this.list().find((record) => record.shop === shop)?.alias;
  }

  /** With a new token. The connection may get another id. */
  refresh(connection_id: string): Promise<{ connection_id: string }> {
    return this.turns.run(async () => {
      const record = this.list().find((shop) => shop.connection_id === connection_id);
      const { client_id, client_secret } = this.options.brand.secrets.get(connection_id) ?? {};
      if (!record || !client_id || !client_secret) throw gone();
      return { connection_id: await this.open({ shop: record.shop, client_id, client_secret }, record.alias, record) };
    });
  }

  /** Those whose token runs out soon. One that fails keeps no other from being renewed. */
  async renewDue(signal: AbortSignal): Promise<{ renewed: string[]; failures: unknown[] }> {
    const dueMs = Date.parse(this.options.brand.clock.now()) + RENEWAL_LEAD_MS;
    const [renewed, failures]: [string[], unknown[]] = [[], []];
    for (const { connection_id, expires_at } of this.list()) {
      if (signal.aborted || Date.parse(expires_at) > dueMs) continue;
      try {
        renewed.push((await this.refresh(connection_id)).connection_id);
      } catch (error) {
        failures.push(error);
      }
    }
    return { renewed, failures };
  }

  /** For a connection that becomes another brand's. */
  moveTo(other: ShopifyBroker, connection_id: string, alias: string): void {
    const record = this.options.file.read().shops.find((shop) => shop.connection_id === connection_id);
    const fields = record && this.options.brand.secrets.get(connection_id);
    if (fields) other.keep({ ...record, alias }, fields);
    this.forget(connection_id);
  }

  forget(connection_id: string): void {
    const { file, brand } = this.options;
    const state = file.read();
    const shops = state.shops.filter((shop) => shop.connection_id !== connection_id);
    if (shops.length === state.shops.length) return;
    file.write({ ...state, shops });
    brand.secrets.remove(connection_id);
  }

  private has(id: string): boolean {
    return this.list().some(({ connection_id }) => connection_id === id);
  }

  private async open(app: DevApp, alias: string, previous?: ShopRecord): Promise<string> {
    const { brand } = this.options;
    if (!brand.secrets.available) {
      throw new ShopifyBrokerError("key_missing", "本机的加密库还没有密钥，存不了店铺的客户端密钥");
    }
    const { token, lasts_ms } = await this.options.requestToken(app);
    if (previous && !this.has(previous.connection_id)) throw gone();
    const { connection_id } = await this.options.pushToken({ shop: app.shop, alias, accessToken: token });
    const { shop, client_id, client_secret } = app;
    const expires_at = new Date(Date.parse(brand.clock.now()) + lasts_ms).toISOString();
    this.keep({ connection_id, shop, alias, expires_at }, { shop_domain: shop, client_id, client_secret });
    if (previous && previous.connection_id !== connection_id) this.forget(previous.connection_id);
    return connection_id;
  }

  private keep(record: ShopRecord, fields: Record<string, string>): void {
    const { brand, file } = this.options;
    brand.secrets.put(record.connection_id, fields);
    const state = file.read();
    const others = state.shops.filter(({ connection_id }) => connection_id !== record.connection_id);
    file.write({ ...state, shops: [...others, record] });
  }
}

function gone(): ShopifyBrokerError {
  return new ShopifyBrokerError("not_found", "这家店的客户端 ID 和密钥不在了，请重新连一次");
}
