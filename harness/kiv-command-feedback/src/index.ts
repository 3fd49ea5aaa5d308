export { SessionFeedbackService, SessionFeedbackService as default } from "./session-feedback-service.ts";
