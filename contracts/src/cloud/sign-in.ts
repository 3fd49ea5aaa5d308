/** What holds while the cloud can't say it itself. */
export const CLOUD_OTP_LENGTH = 6;
export const CLOUD_OTP_TTL_SECONDS = 600;
/** Of the terms that a new account accepts. */
export const LEGAL_TERMS_VERSION = "2026-01";
