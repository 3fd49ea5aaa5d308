export { TimerService, TimerService as default } from "./timer.ts";
