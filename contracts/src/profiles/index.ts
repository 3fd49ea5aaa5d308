export {
  contactSourceTier,
  type ContactSourceTier,
  LEGACY_USER_SOURCES,
  USER_CONTACT_SOURCE,
} from "./contact-tiers.ts";
export { COUNTRY_HINTS, inferCountry } from "./countries.ts";
export { LANGUAGE_NAMES } from "./language-names.ts";
export { marketNames, normalizeMarkets } from "./markets.ts";
export { bareHandle, handleKey, isPlaceholderName, profileNameKey } from "./names.ts";
export { type Platform, type PlatformRule, PLATFORMS, RULES } from "./platforms.ts";
export { canonicalProfileUrl, parseLoose } from "./profile-urls.ts";
export {
  CREDENTIAL_PARAM_RE,
  MAX_PUBLIC_CONTACTS,
  PRIVATE_PATH_RE,
  PUBLIC_CONTACT_KINDS,
  PUBLIC_CONTACT_LABEL_MAX,
  PUBLIC_CONTACT_VALUE_MAX,
  type PublicContact,
  publicEmailOf,
  publicUrlOf,
  sanitizePublicContacts,
  TRACKING_PARAM_RE,
} from "./public-contacts.ts";
export {
  BCP47_RE,
  MAX_CATEGORIES,
  PUBLIC_CATEGORY_MAX,
  publicCategoriesOf,
  publicDisplayNameOf,
  publicLanguageOf,
  type PublicProfile,
  type PublicProfileInput,
  publicProfileUrlOf,
  publicRegionOf,
  sanitizePublicProfile,
} from "./public-profile.ts";
export {
  effectiveSource,
  PROFILE_SOURCE_RANK,
  type ProfileResolution,
  type ProfileSource,
  resolveProfileName,
  resolveProfileValue,
  type SourcedValue,
} from "./sourced-values.ts";
