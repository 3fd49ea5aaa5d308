/**
 * Holds the path names for content; directories keep their trailing slash.
 */
export const FEED_DIRECTORY = "content-feed/";
export const OFFICIAL_DIRECTORY = "official-content/";
export const BRAND_RECORD_FILE = "official-content.json";
export const SUMMARY_FILE = "official-summary.json";
