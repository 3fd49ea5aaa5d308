export { CRON_FIELDS, type CronFieldSpec, cronFieldValues } from "./cron-field.ts";
