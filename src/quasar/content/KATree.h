#pragma once
#include <memory>
#include <string>
#include <vector>

inline namespace vxdsp {

// The content of a folder, with everything below it; the root is the folder itself
class KATree
{
public:
    KATree() = default;
    KATree(const KATree& other) { *this = other; }
    KATree& operator=(const KATree& other);

    KATree& Add(std::string sName, bool bLeaf); // a new last child
    void Clear() { children.clear(); }

    std::string name;
    KATree* parent = nullptr;
    std::vector<std::unique_ptr<KATree>> children;
    unsigned depth = 0;
    unsigned fileIndex = 0; // among all files of the tree, in the order of the flat list
    unsigned leaf = 0;      // 1: a file
};
}
