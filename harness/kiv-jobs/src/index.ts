export { JOB_ERROR_CODES, JobError, type JobErrorCode, JobRegistry } from "./job-registry.ts";
export {
  type JobChunk,
  type JobEvent,
  type JobEvents,
  type JobFact,
  JobId,
  type JobListener,
  type JobOutcome,
  type JobOutputSource,
  type JobProducer,
  type JobRead,
  type JobSettleCause,
  type JobSpec,
  type JobStatus,
  type JobView,
  type JobWork,
} from "./job.ts";
