// What can be known without asking a provider. It loads no wire, no HTTP and no sign-in, so a start can afford it.
export { COMPAT_CHOICES, COMPAT_GATES } from "../compat.ts";
export { isProtocolId, PROTOCOL_IDS, supportedThinkingLevels, THINKING_LEVELS } from "../model.ts";
export { catalogProviders } from "./providers.ts";
export { SUBSCRIPTION_PROVIDER_ID } from "./subscription.ts";
