export type { ScheduleConfig } from "./config.ts";
export type { SessionProvider } from "./destinations.ts";
export type {
  CreateRequest,
  EditRequest,
  ListPage,
  ListRequest,
  Miss,
  RequestedTarget,
  TaskEntry,
} from "./requests.ts";
export { ScheduleService, ScheduleService as default } from "./schedule-service.ts";
