export const MODELS_FILE = "models.json";
/** Which brands follow their company's model settings. */
export const BRANDS_FILE = "brands.json";
/** The cloud's price list as it was last fetched. */
export const RATE_CARD_FILE = "cloud-pricing.json";
export const SUBSCRIPTION_FILE = "subscription.json";
export const SUBSCRIPTION_CHOICES_FILE = "subscription-models.json";
