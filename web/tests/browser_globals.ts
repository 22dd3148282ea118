// What browsers have and Node 18 hasn't, for tests that run without a browser.
import { webcrypto } from 'node:crypto';

globalThis.crypto ??= webcrypto as Crypto;
