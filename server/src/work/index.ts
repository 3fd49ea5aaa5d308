// What other features may import, besides `feature.ts`.
export { actingUnder } from "./access.ts";
export { archiveOrphanConversations } from "./inbox/orphan-conversations.ts";
export { createMatterImages } from "./matter-images.ts";
export { formatWeekly, parseWeekly } from "./planning/weekly-time.ts";
