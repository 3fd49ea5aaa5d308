/**
 * Holds names, one of them for the brand's setup card file.
 */
export const SETUP_FILE = "setup-cards.json";
export const SETUP_CARD = "setup";
