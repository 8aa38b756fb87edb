// The file system's volume: directory and quotas.
#pragma once

void flashFs_Mount(bool forceFormat);  // in the FILESYSTEM task's start
