export { WorkingDirectoryError } from "./working-directory-error.ts";
export {
  type WorkingDirectoryAccess,
  WorkingDirectoryService,
  WorkingDirectoryService as default,
} from "./working-directory.ts";
