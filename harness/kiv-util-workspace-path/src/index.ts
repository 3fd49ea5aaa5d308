export { FILE_ADDRESS_PREFIX, type FileAddress, fileAddressFor, parseFileAddress } from "./file-address.ts";
export { abbreviateHomePath } from "./home-path.ts";
