import { sanitizeLabel } from "@plenvaro/contracts/label";
import { sanitizeExternal } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { normalizePageUrl, normalizeStoredPageUrl } from "./page-address.ts";
import { inferPageType, type PageType } from "./page-types.ts";

/** The page that a visitor wrote from. */
export interface PageContext {
  pageType: PageType;
  /** Host and path. */
  url?: string;
  pageTitle?: string;
  productHandle?: string;
  productTitle?: string;
  collectionHandle?: string;
  currency?: string;
  /** How sure the widget is of the page type. */
  confidence?: string;
  /** What it told the page type by. */
  source?: string;
  capturedAt?: string;
  /** In the currency's smallest unit. */
  cartSubtotalMinor?: number;
}

const LABEL_LENGTHS = {
  pageTitle: 200,
  productHandle: 120,
  productTitle: 200,
  collectionHandle: 120,
  confidence: 20,
  source: 30,
} as const;
const CURRENCY = /^[A-Z]{3}$/;
const THIN_SPACES = /[\u00a0\u2009\u202f]/g;

/** What a visitor's browser says about its page, fit to be stored. Nothing where it says nothing. */
export function sanitizePageContext(page: unknown): PageContext | null {
  if (!isRecord(page)) return null;
  const url = normalizePageUrl(page.url) ?? normalizeStoredPageUrl(page.url) ?? undefined;
  const labels = Object.entries(LABEL_LENGTHS).flatMap(([field, most]) => {
    const value = page[field];
    const label = typeof value === "string" ? sanitizeLabel(sanitizeExternal(value), most) : "";
    return label === "" ? [] : [[field, label]];
  });
  const { currency, capturedAt, cartSubtotalMinor: subtotal } = page;
  const captured = typeof capturedAt === "string" ? Date.parse(capturedAt) : NaN;
  const context: PageContext = {
    pageType: inferPageType({ declared: page.pageType, url: url && `https://${url}` }),
    ...(url !== undefined && { url }),
    ...Object.fromEntries(labels),
    ...(isCurrency(currency) && { currency }),
    ...(!Number.isNaN(captured) && { capturedAt: new Date(captured).toISOString() }),
    ...(isAmount(subtotal) && { cartSubtotalMinor: subtotal }),
  };
  return context.pageType === "other" && Object.keys(context).length === 1 ? null : context;
}

/** Where in a transcript the visitor had moved on to another page. */
export function buildTranscriptPageMarkers({
  initial,
  messages,
}: {
  initial?: PageContext;
  messages: readonly { id: string; page?: PageContext }[];
}): { messageId: string; page: PageContext }[] {
  let current = initial && identityOf(initial);
  return messages.flatMap(({ id, page }) => {
    if (!page || identityOf(page) === current) return [];
    current = identityOf(page);
    return [{ messageId: id, page }];
  });
}

/** "USD 19.99". Nothing where amount or currency can't be written. */
export function formatPageContextSubtotal(minor: unknown, currency: unknown): string | undefined {
  if (typeof minor !== "number" || !Number.isFinite(minor) || !isCurrency(currency)) return undefined;
  const format = new Intl.NumberFormat("en-US", { style: "currency", currency, currencyDisplay: "code" });
  const { minimumFractionDigits = 2 } = format.resolvedOptions();
  return format.format(minor / 10 ** minimumFractionDigits).replace(THIN_SPACES, " ");
}

function identityOf({ url, pageType, productHandle, collectionHandle }: PageContext): string {
  return url ?? JSON.stringify([pageType, productHandle, collectionHandle]);
}

function isCurrency(value: unknown): value is string {
  return typeof value === "string" && CURRENCY.test(value);
}

function isAmount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
