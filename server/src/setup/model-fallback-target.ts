import { OWNER_ONLY, SetupCardError, type SetupTarget } from "./setup-target.ts";

/** Whether runs go on with Plenvaro credits when the brand's own model sources fail. */
export interface FallbackSwitch {
  /** `available`: the brand is linked to a Plenvaro account. */
  fallbackCloud(): { available: boolean; on: boolean };
  setFallbackCloud(on: boolean): void;
}

const FALLBACK_KEY = "fallback_to_cloud";

/** It spends money and holds for the whole brand, so it is the owner's to switch, as on the settings page. */
export function modelFallbackCloudTarget(id: string, name: string, models: () => Promise<FallbackSwitch>): SetupTarget {
  return {
    id,
    name,
    why: "你自己的 AI 这一轮用不了，打开下面这个开关就用Plenvaro积分接着做；以后再遇到也自动切，下一轮自动回到你自己的。",
    access: OWNER_ONLY,
    async satisfied() {
      const { available, on } = (await models()).fallbackCloud();
      return !available || on;
    },
    fields: () => [
      {
        key: FALLBACK_KEY,
        label: "自己的用不了时用Plenvaro积分接着做",
        kind: "toggle",
        required: true,
        suggested: "true",
        suggested_why: "只在你自己的 AI 用不了的那一轮用积分，恢复后自动回到你自己的",
      },
    ],
    async apply({ [FALLBACK_KEY]: value = "" }) {
      const port = await models();
      if (!port.fallbackCloud().available) {
        throw new SetupCardError("invalid_input", "还没登录Plenvaro账号，先在「设置 → 账号与积分」里登录。");
      }
      port.setFallbackCloud(value.trim() !== "false");
    },
  };
}
