export {
  candidateMatchesDomain,
  type DecisionAnswer,
  DM_TRIAGE_DOMAINS,
  type DmTriageDomain,
  type DmTriageResult,
  parseDmTriageDecisionResult,
  type PositionCandidate,
} from "./dm-triage.ts";
export {
  finishThread,
  orderUtterances,
  type Participant,
  participantsOf,
  statusOf,
  type ThreadInput,
  type ThreadStatus,
  type ThreadView,
  type Utterance,
} from "./thread-view.ts";
