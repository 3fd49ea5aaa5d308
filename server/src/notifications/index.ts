// What other features may import, besides `feature.ts`.
export { creditsLowNotification } from "./credits-low.ts";
export { zudReasonOf } from "./step-texts.ts";
