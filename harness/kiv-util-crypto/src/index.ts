export { randomUUID } from "./random-uuid.ts";
