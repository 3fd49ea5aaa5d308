// What other features may import, besides `feature.ts`.
export { modeOfBrand } from "./directory/modes.ts";
export { canAdministerOrganization, organizationOfBrand } from "./directory/standing.ts";
export { GROSS_MARGIN_SUBJECT } from "./company/facts/gross-margin-card.ts";
export { COMPANY_FACT_ZH, isCompanyFactKey } from "./company/facts/company-facts.ts";
export { alignOwnerEmail } from "./owner-tools/align-owner-email.ts";
export { everyOwner } from "./org-cards.ts";
