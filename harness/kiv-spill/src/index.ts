export {
  type SaveTextRequest,
  SpillLocator,
  type SpillReference,
  type SpillSource,
  SpillStore,
} from "./spill-store.ts";
