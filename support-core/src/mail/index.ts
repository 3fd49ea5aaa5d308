export type { MessageClassification, MessageEntities, Urgency } from "./classification.ts";
