// What other features may import, besides `feature.ts`.
export { evidenceOfAttempt, formatFailureEvidenceCompact, readRindleEvidenceDisk } from "./failure-evidence.ts";
export { pickBestTag } from "./tags.ts";
