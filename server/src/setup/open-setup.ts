/*
 * Builds a brand's setup cards and registers the targets they can ask for: the built-in ones, the
 * switch to Plenvaro credits, then those that other features put into the slots. The targets are
 * given functions instead of values, so facts, models and the account link are looked up when a
 * target needs them, not while setup opens.
 */
import type { Brand } from "../assembly/brand.ts";
import { cloud } from "../cloud/feature.ts";
import { models } from "../models/feature.ts";
import { profile } from "../onboarding/profile/feature.ts";
import { MODEL_FALLBACK_SETTING } from "../runs/index.ts";
import { builtinSetupTargets } from "./builtin-targets.ts";
import type { SetupSlots } from "./feature.ts";
import { modelFallbackCloudTarget } from "./model-fallback-target.ts";
import { SetupCards } from "./setup-cards.ts";

export async function openSetup(brand: Brand, slots: SetupSlots): Promise<SetupCards> {
  const facts = brand.server.shared(profile).of(brand.id);
  const cards = new SetupCards(brand);
  const builtin = builtinSetupTargets({
    // Read from the slots at call time, so a feature that sets `siteTheme` later still counts.
    theme: async () => slots.siteTheme?.(brand),
    postalAddress: () => facts.companyFacts().postal_address,
    setPostalAddress: (address) => facts.setPostalAddress(address),
    brandFacts: () => facts.brandProfile(),
    setBrandFacts: (changes) => facts.setBrandFacts(changes),
  });
  const fallback = modelFallbackCloudTarget(MODEL_FALLBACK_SETTING.id, MODEL_FALLBACK_SETTING.name, async () => {
    const [{ desk }, { port }] = await Promise.all([brand.use(models), brand.use(cloud)]);
    return {
      fallbackCloud: () => ({ available: port.linked(), on: desk.defaults().fallback_to_cloud }),
      setFallbackCloud: (on) => void desk.setDefaults({ fallback_to_cloud: on }),
    };
  });
  for (const target of [...builtin, fallback]) cards.registerTarget(target);
  // Each source is awaited in turn, and one that rejects makes the whole opening fail.
  for (const targetsOf of slots.targets) {
    for (const target of await targetsOf(brand)) cards.registerTarget(target);
  }
  return cards;
}
