#include "tools/update/imagePatch.h"

#include <bzlib.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <iterator>

#include "tools/update/updateFiles.h"

namespace {

struct BsdiffHeader {
    char magic[8];
    struct {
        Le32 low;
        Le32 high;
    } controlLength, diffLength, newSize;
};

std::string runBsdiff(const std::string& oldImage, const std::string& newImage) {
    const int out = memfd_create("patch", 0);
    const std::string path = "/proc/self/fd/" + std::to_string(out);
    const pid_t process = fork();
    if (process == 0) {
        execlp("bsdiff", "bsdiff", oldImage.c_str(), newImage.c_str(), path.c_str(), nullptr);
        perror("bsdiff");
        _exit(127);
    }
    int status = -1;
    if (process > 0) waitpid(process, &status, 0);
    std::ifstream file(path, std::ios::binary);
    const std::string patch(std::istreambuf_iterator<char>(file), {});
    close(out);
    return status == 0 ? patch : "";
}

bool unpack(std::string packed, std::string* bytes) {
    int result = BZ_OUTBUFF_FULL;
    for (unsigned room = 1 << 20; result == BZ_OUTBUFF_FULL; room *= 2) {
        unsigned length = room;
        bytes->resize(room);
        result = BZ2_bzBuffToBuffDecompress(bytes->data(), &length, packed.data(),
                                            static_cast<unsigned>(packed.size()), 0, 0);
        bytes->resize(length);
    }
    return result == BZ_OK;
}

}  // namespace

std::string imagePatch_Make(const std::string& oldImage, const std::string& newImage) {
    const std::string patch = runBsdiff(oldImage, newImage);
    BsdiffHeader header;
    if (patch.size() >= sizeof header) {
        memcpy(&header, patch.data(), sizeof header);
        const size_t diffAt = sizeof header + header.controlLength.low;
        const size_t extraAt = diffAt + header.diffLength.low;
        std::string control, diff, extra;
        if (extraAt <= patch.size() &&
            unpack(patch.substr(sizeof header, header.controlLength.low), &control) &&
            unpack(patch.substr(diffAt, header.diffLength.low), &diff) &&
            unpack(patch.substr(extraAt), &extra)) {
            return updateFiles_Patch(control, diff, extra, header.newSize.low);
        }
    }
    fprintf(stderr, "bsdiff has made no patch of %s and %s\n", oldImage.c_str(), newImage.c_str());
    return {};
}
