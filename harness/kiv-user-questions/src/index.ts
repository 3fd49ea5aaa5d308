export { userQuestionProjectionDefinition, type UserQuestionView } from "./projection.ts";
export {
  type Answer,
  ANSWER_BATCH_SCHEMA,
  type AnswerBatch,
  ASK_USER_PARAMETERS,
  ASK_USER_TOOL,
  type Question,
  type QuestionArgument,
  toQuestion,
} from "./question.ts";
export {
  type QuestionRequest,
  restoreUserQuestionError,
  UserQuestionError,
  UserQuestionService,
  UserQuestionService as default,
} from "./user-question-service.ts";
