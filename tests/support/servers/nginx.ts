/*
 * Runs a real nginx for one test. A temporary home receives the certificate, key, user file and
 * configuration; nginx is then spawned on a free loopback port and polled until it answers over
 * TLS. Stopping the process and removing the home are registered with the test, so callers only
 * use the returned endpoint, credentials and folder.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { loopbackCertificate, trustStandIn } from "../../../preview/tls";
import { trustingFetch } from "./trusting-fetch";

// Where Debian's nginx and libnginx-mod-http-dav-ext put them.
const NGINX = "/usr/sbin/nginx";
const DAV_MODULE = "/usr/lib/nginx/modules/ngx_http_dav_ext_module.so";

/** `.ci/run` sets the variable, so that a missing nginx fails there instead of skipping. */
export const testsWithNginx =
  process.env.QUILLMERE_REQUIRE_NGINX === "1" || (existsSync(NGINX) && existsSync(DAV_MODULE));

/** nginx as a WebDAV server over TLS, the strictest that we know. It ends with the test. */
export async function startNginx() {
  const home = await mkdtemp(join(tmpdir(), "nginx-"));
  // With "root root" below, the URL path /dav/ maps to this folder, so a test can look at the
  // files behind the endpoint.
  const folder = join(home, "root", "dav");
  const certificate = await loopbackCertificate();
  const port = await freePort();
  await mkdir(folder, { recursive: true });
  await writeFile(join(home, "cert.pem"), certificate.cert);
  await writeFile(join(home, "key.pem"), certificate.key);
  await writeFile(join(home, "users"), "author:{PLAIN}secret\n");
  await writeFile(join(home, "conf"), configuration(port));

  const origin = `https://127.0.0.1:${port}`;
  // Trust has to be in place before the polling below, whose fetch looks up its TLS options by
  // URL.
  onTestFinished(trustStandIn(origin, certificate));
  const nginx = spawn(NGINX, ["-p", home, "-c", "conf", "-e", "log"], { stdio: "inherit" });
  await once(nginx, "spawn");
  // Listening starts before the kill, so the exit event is caught even if nginx ends early; the
  // home is removed only after it.
  const exited = once(nginx, "exit");
  onTestFinished(async () => {
    nginx.kill();
    await exited;
    await rm(home, { recursive: true });
  });
  // An answer of whatever status ends the wait, even a refusal for lack of a password; only a
  // failed connection is retried.
  await vi.waitFor(async () => (await trustingFetch(origin)).body?.cancel(), { timeout: 15_000 });
  return { endpoint: `${origin}/dav/`, username: "author", password: "secret", folder };
}

function configuration(port: number): string {
  // Relative paths resolve against the home given by -p. Without daemon and master, the spawned
  // process is the server itself, so killing it stops the serving.
  return `load_module ${DAV_MODULE};
    daemon off; master_process off; pid pid; events {}
    http {
      access_log off; client_max_body_size 0;
      client_body_temp_path t; proxy_temp_path t; fastcgi_temp_path t;
      uwsgi_temp_path t; scgi_temp_path t;
      server {
        listen 127.0.0.1:${port} ssl; ssl_certificate cert.pem; ssl_certificate_key key.pem;
        root root; auth_basic dav; auth_basic_user_file users;
        dav_methods PUT DELETE MKCOL; dav_ext_methods PROPFIND OPTIONS;
      }
    }`;
}

/**
 * Listening on port 0 lets the system choose; the server is fully closed before the number is
 * returned, so that nginx can bind it.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  await once(server.close(), "close");
  return port;
}
