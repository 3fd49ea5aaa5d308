/**
 * Names the JSON files that the work feature declares per brand.
 */
export const WORK_SETTINGS_FILE = "work-settings.json";
export const WORK_HOURS_FILE = "work-hours.json";
export const INBOX_SHOW_FILE = "inbox-show.json";
