// What other features may import, besides `feature.ts`.
export { modeOfBrand } from "./directory/modes.ts";
export { canAdministerOrganization, organizationOfBrand } from "./directory/standing.ts";
