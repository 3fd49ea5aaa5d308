import { countriesOfMarkets, countriesOfZones } from "./countries.ts";

type ReadFailure = { ok: false; reason: string; kind?: string; scope?: string };

export interface StoreReader {
  usable: boolean;
  read(name: string, input: object): Promise<{ ok: true; data: unknown } | ReadFailure>;
}

/** Opens the named reads on one connection of a shop. By read, `what` is its name for people. */
export type OpenStoreReader = (
  names: string[],
  options: { assignment_id: string; what: Record<string, string>; scopes: Record<string, string[]> },
) => Promise<StoreReader>;

export type StoreList = "markets" | "shipping_zones";

export type StoreMarketsRead =
  | { kind: "read"; codes: string[]; from: StoreList }
  | { kind: "empty" }
  /** `scope` is the permission that is missing. */
  | { kind: "unreadable"; reason: string; cause: string; scope?: string };

const READ_OPTIONS = {
  assignment_id: "asg_store_read",
  what: { ws_read_markets: "市场（Markets）", ws_read_shipping_zones: "配送区域" },
  scopes: { ws_read_markets: ["read_markets"], ws_read_shipping_zones: ["read_shipping"] },
};

/** In the order in which they are tried. */
const READS = [
  { name: "ws_read_markets", from: "markets", label: "市场：", countriesOf: countriesOfMarkets },
  { name: "ws_read_shipping_zones", from: "shipping_zones", label: "配送区域：", countriesOf: countriesOfZones },
] as const;

export async function readStoreMarkets(open: OpenStoreReader): Promise<StoreMarketsRead> {
  const names = READS.map(({ name }) => name);
  const reader = await open(names, READ_OPTIONS);
  const failures: ReadFailure[] = [];
  for (const { name, from, label, countriesOf } of READS) {
    const answer = await reader.read(name, {});
    const codes = answer.ok ? countriesOf(answer.data) : [];
    if (codes.length > 0) return { kind: "read", codes, from };
    if (!answer.ok) failures.push({ ...answer, reason: label + answer.reason });
  }
  const [first] = failures;
  if (!first) return { kind: "empty" };
  const reason = failures.map((failure) => failure.reason).join("；");
  return { kind: "unreadable", reason, cause: first.kind ?? "failed", ...(first.scope && { scope: first.scope }) };
}

/** For a caller to whom a read that failed is simply no data. Nothing when the shop can't be read at all. */
export async function storeReader(
  open: OpenStoreReader,
  names: string[],
): Promise<((name: string, input?: object) => Promise<unknown>) | undefined> {
  const reader = await open(names, READ_OPTIONS);
  if (!reader.usable) return undefined;
  return async (name, input = {}) => {
    const answer = await reader.read(name, input);
    return answer.ok ? answer.data : undefined;
  };
}
