// What the program may import.
export { runDemo } from "./run-demo.ts";
