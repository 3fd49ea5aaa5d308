import type { Store } from "@plenvaro/core";
import type { Work } from "@plenvaro/work";
import type { Brand } from "../../assembly/brand.ts";
import type { Org } from "../org.ts";
import type { PeopleSlots } from "./people-slots.ts";

/** What the operations on one brand's people share. */
export interface PeopleContext {
  brand: Brand;
  org: Org;
  work: Work;
  store: Store;
  slots: PeopleSlots;
}
