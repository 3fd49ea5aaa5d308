interface Money {
  amount?: string;
  currencyCode?: string;
}

export interface MoneyBag {
  /** In the currency in which the customer paid. */
  presentmentMoney?: Money;
  /** In that of the shop's books. */
  shopMoney?: Money;
}

export interface CustomerTotal {
  total: string | null;
  presentmentTotal: string | null;
  shopTotal: string | null;
  totalCurrencySource: "presentment" | "shop" | null;
}

/** The total that a customer may be told: in the currency in which they paid. */
export function selectCustomerFacingTotal({ presentmentMoney, shopMoney }: MoneyBag = {}): CustomerTotal {
  const [presentmentTotal, shopTotal] = [formatMoney(presentmentMoney), formatMoney(shopMoney)];
  const shopSource = shopTotal === null ? null : "shop";
  return {
    total: presentmentTotal ?? shopTotal,
    presentmentTotal,
    shopTotal,
    totalCurrencySource: presentmentTotal === null ? shopSource : "presentment",
  };
}

function formatMoney({ amount, currencyCode }: Money = {}): string | null {
  return amount && currencyCode ? `${amount} ${currencyCode}` : null;
}
