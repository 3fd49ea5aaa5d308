// What other features may import, besides `feature.ts`.
export { homeOf, systemTar } from "./path-rules.ts";
export { expandHome, isInside, realPathOf } from "./real-path.ts";
