/**
 * Names the JSON files in which the inbox keeps state for each brand.
 */
export const FOLLOW_UP_FILE = "message-follow-up.json";
export const CHATTER_FILE = "chatter-screen.json";
export const SPAM_SCAN_FILE = "gmail-spam-scan.json";
