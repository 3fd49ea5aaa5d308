export {
  applyPositionContent,
  applyRoleContent,
  bundledContentFiles,
  checkContentFile,
  checkRoleContent,
  POSITION_CONTENT_FIELDS,
  ROLE_CONTENT_FIELDS,
  ROLE_CONTENT_SCHEMA,
  roleContentOf,
} from "./content-files.ts";
export { positionFromDocument } from "./position.ts";
export { roleFromDocument } from "./role-from-document.ts";
