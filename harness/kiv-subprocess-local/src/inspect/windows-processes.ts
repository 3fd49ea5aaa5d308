/*
 * Lists processes and reads the state of a single one through calls into kernel32.
 * `loadWindowsProcesses` declares the structures, binds the calls and keeps the result, so later
 * callers share one binding. The two functions behind it take the bound calls as a parameter and
 * can run against any implementation of them. Every handle they open goes through `withHandle`,
 * which closes it again.
 */
import { loadKoffi } from "../koffi.ts";

/** What Windows tells about processes. */
export interface WindowsProcesses {
  list(): { readonly pid: number; readonly parentPid: number }[];
  /** Nothing for a process that can't be opened. */
  state(pid: number): { readonly started: string; readonly active: boolean } | undefined;
}

const TH32CS_SNAPPROCESS = 0x2;
/**
 * Both rights are needed on one handle: querying for `GetProcessTimes`, synchronizing for
 * `WaitForSingleObject`.
 */
const SYNCHRONIZE_AND_QUERY = 0x101000;
const WAIT_OBJECT_0 = 0;
const WAIT_TIMEOUT = 258;
/**
 * The size with 8-byte pointers: the heap id is aligned to offset 16, the name starts at 44 and
 * takes 520 bytes, and the resulting 564 are padded to a multiple of 8. `declareProcessStructures`
 * checks this number against koffi's layout.
 */
const ENTRY_BYTES = 568;

interface ProcessEntry {
  readonly th32ProcessID: number;
  readonly th32ParentProcessID: number;
}

interface FileTime {
  readonly dwLowDateTime: number;
  readonly dwHighDateTime: number;
}

export interface Kernel32 {
  readonly CreateToolhelp32Snapshot: (flags: number, pid: number) => number;
  readonly Process32FirstW: (snapshot: number, entry: object) => number;
  readonly Process32NextW: (snapshot: number, entry: object) => number;
  readonly OpenProcess: (access: number, inherit: number, pid: number) => number;
  readonly GetProcessTimes: (process: number, ...times: [created: object, object, object, object]) => number;
  readonly WaitForSingleObject: (handle: number, ms: number) => number;
  readonly CloseHandle: (handle: number) => number;
}

let loaded: WindowsProcesses | undefined;

export function loadWindowsProcesses(): WindowsProcesses {
  if (loaded) return loaded;
  const kernel = bindKernel32();
  loaded = { list: () => snapshotWindowsProcesses(kernel), state: (pid) => windowsProcessState(pid, kernel) };
  return loaded;
}

export function snapshotWindowsProcesses(kernel: Kernel32): ReturnType<WindowsProcesses["list"]> {
  const snapshot = kernel.CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
  // A snapshot that can't be taken gives an empty list, not an error.
  return withHandle(kernel, snapshot, () => entriesOf(kernel, snapshot)) ?? [];
}

export function windowsProcessState(pid: number, kernel: Kernel32): ReturnType<WindowsProcesses["state"]> {
  const process = kernel.OpenProcess(SYNCHRONIZE_AND_QUERY, 0, pid);
  return withHandle(kernel, process, () => {
    const created = {};
    if (!kernel.GetProcessTimes(process, created, {}, {}, {})) return undefined;
    // Waiting 0 ms returns at once: a timeout means that the process still runs, a signalled
    // handle that it has ended. An ended process can still be opened while someone holds a handle
    // to it, so opening it proves nothing.
    const wait = kernel.WaitForSingleObject(process, 0);
    if (wait !== WAIT_OBJECT_0 && wait !== WAIT_TIMEOUT) return undefined;
    const { dwHighDateTime, dwLowDateTime } = created as FileTime;
    // Serves as an identity, not for sorting: high 5 and low 7 give "5:7", without padding.
    return { started: `${dwHighDateTime}:${dwLowDateTime}`, active: wait === WAIT_TIMEOUT };
  });
}

function entriesOf(kernel: Kernel32, snapshot: number): { pid: number; parentPid: number }[] {
  const entries: { pid: number; parentPid: number }[] = [];
  // Windows reads `dwSize` before it fills the structure, and the first call fails without it. The
  // same object is passed to every call, so the two ids are copied out before the next one.
  const entry = { dwSize: ENTRY_BYTES };
  for (let more = kernel.Process32FirstW(snapshot, entry); more; more = kernel.Process32NextW(snapshot, entry)) {
    const { th32ProcessID, th32ParentProcessID } = entry as unknown as ProcessEntry;
    entries.push({ pid: th32ProcessID, parentPid: th32ParentProcessID });
  }
  return entries;
}

function withHandle<T>(kernel: Kernel32, handle: number, use: () => T): T | undefined {
  // The calls report failure differently: `OpenProcess` returns 0, `CreateToolhelp32Snapshot`
  // returns -1. Neither may be used or closed.
  if (handle === 0 || handle === -1) return undefined;
  try {
    return use();
  } finally {
    kernel.CloseHandle(handle);
  }
}

/** Declares the structures that the calls fill. Their layout is the same on every platform. */
export function declareProcessStructures(): void {
  const koffi = loadKoffi();
  const entry = koffi.struct("KIV_PROCESSENTRY32W", {
    dwSize: "uint32",
    cntUsage: "uint32",
    th32ProcessID: "uint32",
    th32DefaultHeapID: "uintptr_t",
    th32ModuleID: "uint32",
    cntThreads: "uint32",
    th32ParentProcessID: "uint32",
    pcPriClassBase: "int32",
    dwFlags: "uint32",
    szExeFile: koffi.array("char16", 260),
  });
  koffi.struct("KIV_FILETIME", { dwLowDateTime: "uint32", dwHighDateTime: "uint32" });
  const size = koffi.sizeof(entry);
  if (size !== ENTRY_BYTES) throw new Error(`PROCESSENTRY32W takes ${size} bytes here; Windows expects ${ENTRY_BYTES}`);
}

function bindKernel32(): Kernel32 {
  // Has to come first, since the prototypes below refer to the structures by name.
  declareProcessStructures();
  const library = loadKoffi().load("kernel32.dll");
  const bind = <Call>(prototype: string): Call => library.func(prototype) as Call;
  return {
    CreateToolhelp32Snapshot: bind("intptr_t __stdcall CreateToolhelp32Snapshot(uint32 flags, uint32 pid)"),
    Process32FirstW: bind("int __stdcall Process32FirstW(intptr_t snapshot, _Inout_ KIV_PROCESSENTRY32W *entry)"),
    Process32NextW: bind("int __stdcall Process32NextW(intptr_t snapshot, _Inout_ KIV_PROCESSENTRY32W *entry)"),
    OpenProcess: bind("intptr_t __stdcall OpenProcess(uint32 access, int inherit, uint32 pid)"),
    GetProcessTimes: bind(
      "int __stdcall GetProcessTimes(intptr_t process, _Out_ KIV_FILETIME *created, _Out_ KIV_FILETIME *exited, " +
        "_Out_ KIV_FILETIME *kernel, _Out_ KIV_FILETIME *user)",
    ),
    WaitForSingleObject: bind("uint32 __stdcall WaitForSingleObject(intptr_t handle, uint32 ms)"),
    CloseHandle: bind("int __stdcall CloseHandle(intptr_t handle)"),
  };
}
