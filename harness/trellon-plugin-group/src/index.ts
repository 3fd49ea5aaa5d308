export { Group, Group as default } from "./group.ts";
