import { DIGITAL_PACK } from "./digital-pack.ts";
import { GOODS_PACK } from "./goods-pack.ts";
import type { Vertical, VerticalPack } from "./vertical-pack.ts";

const PACKS: Readonly<Record<Vertical, VerticalPack>> = { goods: GOODS_PACK, digital: DIGITAL_PACK };

/** The pack with the texts that ship with the program. For one brand's own texts, `packWithContent` fills it again. */
export function getVerticalPack(vertical: Vertical = "goods"): VerticalPack {
  return PACKS[vertical];
}
