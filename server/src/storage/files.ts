export const DATA_FILE = "data.db";
export const BLOBS_DIRECTORY = "blobs/";
export const STATE_FILE = "storage.json";
export const ROTATION_FILE = "key-rotation.json";

/** It wins over a database that was saved. */
export const DATABASE_URL_ENV = "PLENVARO_DATABASE_URL";
export const POSTGRES_URL = /^postgres(?:ql)?:\/\//i;
