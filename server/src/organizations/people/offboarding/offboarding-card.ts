/** The kind of card on which a step of an offboarding waits. While one is open, company mode can't be closed. */
export const OFFBOARDING_CARD = "offboarding";
