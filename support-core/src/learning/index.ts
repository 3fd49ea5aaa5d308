export type { CandidateInput, KnowledgeCandidate, Stage } from "./knowledge-candidate.ts";
