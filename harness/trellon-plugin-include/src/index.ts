export { ConfigFileError, type ConfigFileStage } from "./config-file.ts";
export { editYaml } from "./edit-yaml.ts";
export { Include, Include as default, type IncludeConfig } from "./include.ts";
export {
  type Accepts,
  applyJournal,
  flatten,
  type Journal,
  type JournalRecord,
  mergeRecords,
  type Place,
} from "./journal.ts";
export {
  applyPatches,
  applyPatches as applyEntryPatches,
  composeEntries,
  type EntryOrigin,
  type EntryPatch,
  type PatchLayer,
} from "./patches.ts";
export { StaleWriteError } from "./replace-file.ts";
