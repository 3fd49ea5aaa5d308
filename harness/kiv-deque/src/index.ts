export { Deque } from "./deque.ts";
