/** What the apps around a shop report. Each member is the source of the same name. */
export interface ShopAppSections {
  csat?: readonly { at: string; satisfied: boolean }[];
  email_marketing?: readonly { sent_at: string; delivered: number; clicked: number }[];
  /** The parcels that are stuck or lost. */
  tracking?: readonly { order_name: string; carrier: string; problem: string; since: string }[];
  /** `rating` runs from 1 to 5. */
  reviews?: readonly { at: string; product: string; rating: number; text: string }[];
}
