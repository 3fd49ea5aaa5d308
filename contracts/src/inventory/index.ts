export {
  AGED_INVENTORY_DAYS,
  agedInventoryBand,
  type AgedInventoryBand,
  daysOfCover,
  inStockVelocity,
  planningLeadTime,
  reorderPoint,
  type SalesDay,
  type Velocity,
} from "./planning.ts";
