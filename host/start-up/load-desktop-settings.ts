/*
 * Settles the distribution first, because the application's name, the resolved paths and the
 * folders handed to the shell all derive from it. A packaged application takes its distribution
 * from a manifest among its resources, any other from the environment. The result goes back to the
 * caller together with the paths.
 */
import { join } from 'node:path';
import type { ShellApplication } from '../../packages/desktop-shell/index.js';
import {
  type DesktopPaths,
  prepareDesktopWebViewDataRoot,
  resolveDesktopPaths,
} from '../distribution/desktop-paths.js';
import {
  type DistributionConfig,
  distributionConfigFromManifest,
  resolveDistributionConfig,
} from '../distribution/distribution-config.js';
import { readPackagedDistributionManifest } from '../distribution/packaged-distribution-manifest.js';

/** Which product this is, and where it keeps its files. The shell knows both afterwards. */
export function loadDesktopSettings(
  application: ShellApplication,
  environment: NodeJS.ProcessEnv,
): { distribution: DistributionConfig; paths: DesktopPaths } {
  const distribution = loadDistribution(application, environment);
  if (!application.packaged) application.setProcessTitle(distribution.productName);
  application.setName(distribution.productName);

  const paths = resolveDesktopPaths({
    platform: process.platform,
    environment,
    applicationDataFolder: application.userFolder('applicationData'),
    homeFolder: application.userFolder('home'),
    temporaryFolder: application.userFolder('temporary'),
    development: !application.packaged,
    distribution,
  });
  // Comes before setFolders, which names this same root as the place for both profile and session.
  prepareDesktopWebViewDataRoot(paths);
  // Crash dumps lie inside the logs: a logsRoot of /x/logs gives /x/logs/crash-dumps.
  application.setFolders({
    profile: paths.webViewDataRoot,
    session: paths.webViewDataRoot,
    crashDumps: join(paths.logsRoot, 'crash-dumps'),
    logs: paths.logsRoot,
    cache: paths.cacheRoot,
  });
  return { distribution, paths };
}

function loadDistribution(application: ShellApplication, environment: NodeJS.ProcessEnv): DistributionConfig {
  const { packaged, resourcesRoot, version } = application;
  if (!packaged) return resolveDistributionConfig(environment);
  const distribution = distributionConfigFromManifest(readPackagedDistributionManifest(resourcesRoot));
  // A manifest without a version passes. One that says 1.2.0 in a 1.3.0 package ends the start
  // with "1.2.0/1.3.0", before any name or folder is set.
  if (distribution.appVersion !== undefined && distribution.appVersion !== version) {
    const versions = `${distribution.appVersion}/${version}`;
    throw new Error(`Distribution Manifest App version does not match the installed package: ${versions}`);
  }
  return distribution;
}
