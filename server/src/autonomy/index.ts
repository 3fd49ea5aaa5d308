// What other features and the bench may import, besides `feature.ts`.
export { TagAutonomyGate } from "./gate.ts";
export { type AutonomyTagLedger, createAutonomyTagLedger } from "./ledger/ledger.ts";
export { AUTONOMY_FILE, AUTONOMY_MIGRATIONS } from "./ledger/migrations.ts";
export { classifyCard } from "./tags/classify.ts";
export { TAXONOMY } from "./tags/taxonomy.ts";
