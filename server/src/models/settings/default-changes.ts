/*
 * Works out new defaults from a request, checking the chosen models and sources against the
 * current selection. Members that the input leaves out keep their value, and those it names are
 * replaced whole, not merged. Both functions return a new object and write nothing, so a refusal
 * leaves the settings untouched.
 */
import { ApiError, type DefaultsInput, type ImageDefaultInput } from "@plenvaro/api";
import { canDraw } from "../sources/image-route.ts";
import type { Selection } from "../sources/selection.ts";
import type { ModelDefaults } from "./settings-document.ts";

/** The defaults with what the input names replaced. The first member that is refused ends it. */
export function changedDefaults(selection: Selection, input: DefaultsInput): ModelDefaults {
  const defaults = { ...selection.document.defaults };
  if (input.default !== undefined) {
    if (!selection.resolve(input.default)) {
      throw new ApiError("invalid_input", `这个模型现在用不了（没配或者没填 key）：${input.default}`);
    }
    defaults.default = input.default;
  }
  if (input.by_purpose !== undefined) {
    const chosen = Object.entries(input.by_purpose).filter(([, id]) => id !== "");
    // The whole map is checked before it is assigned; one unusable model refuses it all.
    const unusable = chosen.find(([, id]) => !selection.resolve(id));
    if (unusable) throw new ApiError("invalid_input", `这个模型现在用不了：${unusable[1]}`);
    defaults.by_purpose = Object.fromEntries(chosen);
  }
  if (input.budget !== undefined) {
    // A cap of 0 is a number and stays; a cap that is null is dropped.
    defaults.budget = Object.fromEntries(Object.entries(input.budget).filter(([, cap]) => typeof cap === "number"));
  }
  if (input.fallback_to_cloud !== undefined) defaults.fallback_cloud = input.fallback_to_cloud;
  if (input.source_order !== undefined) {
    // Trims, drops blanks and keeps the first of duplicates: [" a", "b", "a", " "] becomes a, b. A
    // list with nothing left clears the stored order.
    const order = new Set(input.source_order.flatMap((id) => id.trim() || []));
    defaults.source_order = order.size > 0 ? [...order] : undefined;
  }
  return defaults;
}

export function changedImageDefault(
  selection: Selection,
  { provider_id, generate, edit }: ImageDefaultInput,
): ModelDefaults {
  const { defaults } = selection.document;
  // Null clears the choice of image source.
  if (provider_id === null) return { ...defaults, image: undefined };
  const source = selection.source(provider_id);
  if (!source || !canDraw(source)) throw new ApiError("invalid_input", `这个来源现在不能用来出图：${provider_id}`);
  return { ...defaults, image: { provider_id, generate, edit } };
}
