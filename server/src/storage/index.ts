// What other features may import, besides `feature.ts`.
export { settleRotation } from "./rotation/settle.ts";
