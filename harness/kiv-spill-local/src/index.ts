export { LocalSpillStore, LocalSpillStore as default } from "./local-spill-store.ts";
